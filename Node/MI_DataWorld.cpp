// The table of the methods on an experiment's data, put together from its topics.

#include "Node/MI_DataWorld.h"

#include "Node/Module_Instance.h"

void Module_Instance::InitDataWorldMethods(RPCMessageServer& server) {
  AddMethods(server, remote::ColumnGroupMethods());
  AddMethods(server, remote::DataSetMethods());
  AddMethods(server, remote::ColumnMethods());
  AddMethods(server, remote::FormulaMethods());
  AddMethods(server, remote::GraphMethods());
  AddMethods(server, remote::NoteMethods());
  AddMethods(server, remote::DocumentSettingMethods());
}
