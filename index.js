'use strict';

// The built module. QOR_BUILD names another build than the optimised one, such as "debug".
module.exports = require(`./build/${process.env.QOR_BUILD || 'release'}/qor_native.node`);
