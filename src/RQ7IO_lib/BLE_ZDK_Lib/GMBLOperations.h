#pragma once

#include <string>

namespace RQ7IO_sdk {

// What can be asked of any laboratory interface, with the answers of one that has no such ability.
// A measurement source overrides what its devices can do; most of this, none can.
class GMBLOperations {
 public:
  virtual ~GMBLOperations() = default;

  virtual int ClearIO() { return 0; }

  // ---- offered, but not called here

  // Periods, in seconds.
  virtual double GetFastestPossibleDeltaT(double /*wanted*/, bool /*realTime*/,
                                          bool /*remote*/) = 0;
  virtual double GetActualDeltaTUsed() = 0;
  virtual bool IsDeltaTForceNRT() { return false; }

  // The connection.
  virtual void InitializeSource() {}
  virtual void SetInitialState() {}
  virtual int MBLTestConnection() { return -1; }
  virtual bool MBLIsAnyDeviceAccessible() { return false; }
  virtual int MBLGetWakeupTimeout() { return 0; }
  virtual void ConfigureSerialDevice() {}
  virtual void SetDeviceID(const std::string& /*id*/) {}
  virtual void Reset() {}
  virtual void ResetAndReInit() {}
  virtual void Wakeup() {}
  virtual void SavePowerMode() {}
  virtual void PowerAlwaysOn() {}
  virtual bool CanIdentify() { return true; }
  virtual void Identify() {}
  virtual bool IsOSUpdateAvailable() { return false; }
  virtual bool IsUpdatingFirmware() { return false; }
  virtual bool IsUpdationRequired() { return false; }

  // Collecting.
  virtual bool GenerateData() { return false; }
  virtual bool StopGeneratingData();  // stops the collection, then the live readouts
  virtual bool MBLIsCollecting() { return true; }
  virtual bool QueryForLiveData() { return false; }
  virtual bool IsPauseAfterKeep() { return false; }
  virtual void ValidateSettings() {}
  virtual void Stop() {}
  virtual bool IsOceanOpticsFullSpectrum() { return false; }

  // Channels.
  virtual int GetTimeIndex() { return 0; }
  virtual int GetFirstChannelIndex() { return 1; }
  virtual int GetLastChannelIndex() { return 1; }
  virtual bool IsChannelIndexAnalog(int /*channel*/) { return true; }
  virtual bool IsChannelIndexAnalogOut(int /*channel*/) { return false; }
  virtual bool IsChannelIndexDigital(int /*channel*/) { return false; }
  virtual int GetDigitalIndexFromChannelIndex(int /*channel*/) { return -1; }
  virtual std::string GetFullChannelName(int /*channel*/) { return {}; }
  virtual std::string GetShortChannelName(int /*channel*/) { return {}; }
  virtual void SetMDUnderSampleForChannelIndex(int /*channel*/) {}
  virtual void ResetChannel(int /*channel*/) {}

  // Sensors.
  virtual std::string GetFixedSensorID() { return {}; }
  virtual bool IsUserChooseSensorOK() { return GetFixedSensorID().empty(); }
  virtual int GetSensorOrder() { return 1; }
  virtual bool CanPollForSensors() { return false; }
  virtual int QueryChannelForID(int /*channel*/) { return 0; }
  virtual void AutoIDAllChannels() {}
  virtual void AutoIDOneChannel(int /*channel*/) {}
  virtual void SetupSensor(int /*channel*/) {}
  virtual void MBLZeroSensor(int /*channel*/) {}
  virtual void CalibrationChanged(int /*channel*/) {}
  virtual int MBLReadSensorDDSMemoryBlock(unsigned long /*channel*/, unsigned char* /*record*/,
                                          int /*length*/) {
    return -1;
  }

  // Outputs.
  virtual bool IsAnalogOutCapable() { return false; }
  virtual void DoAnalogOut() {}
  virtual void StopAnalogOut() {}
  virtual void StopDigitalOut() {}
  virtual void OnHeat() {}
  virtual void TurnOffHeatPulsers() {}

  // Collecting while away.
  virtual bool IsRemoteCapable() { return false; }
  virtual bool IsRemoteDataAvailable() { return false; }
  virtual bool IsRemoteSetupOK() { return false; }
  virtual bool DoRemoteSetup() { return false; }
  virtual void ProtectRemoteData() {}
  virtual void ClearRemoteData() {}

  // These have no harmless answer: calling one that wasn't overridden fails an assertion.
  virtual bool IsSensorPollingAllowed() { return NotOffered(false); }
  virtual bool StartSensorPolling() { return NotOffered(false); }
  virtual bool StopSensorPolling() { return NotOffered(false); }
  virtual int MBLPrepareToStart() { return NotOffered(-1); }
  virtual int MBLStartCollection() { return NotOffered(-1); }
  virtual int MBLStopCollection() { return NotOffered(-1); }
  virtual int MBLStartLiveReadouts() { return NotOffered(-1); }
  virtual int MBLStopLiveReadouts() { return NotOffered(-1); }
  virtual int MBLRawBytesToInterface() { return NotOffered(-1); }
  virtual int MBLRawBytesFromInterface() { return NotOffered(-1); }
  virtual int MBLRawBytesToDelimeterFromInterface() { return NotOffered(-1); }
  virtual int MBLRawBytesAvailable() { return NotOffered(0); }
  virtual int MBLCommandToInterface() { return NotOffered(-1); }

 protected:
  // Fails an assertion and returns `answer`.
  static int NotOffered(int answer);
};

}  // namespace RQ7IO_sdk
