#pragma once

#include "Node/Method.h"

// The methods on an experiment's data, by topic. Each topic has a file of its own.
namespace remote {

Methods ColumnGroupMethods();
Methods DataSetMethods();
Methods ColumnMethods();
Methods FormulaMethods();
Methods GraphMethods();
Methods NoteMethods();
Methods DocumentSettingMethods();

}  // namespace remote
