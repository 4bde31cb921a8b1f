// Loaded into every Node.js under Wine, for what Wine lacks.
const { syncBuiltinESMExports } = require('node:module');
const fs = require('node:fs');

// Without it no connection opens.
process.binding('tcp_wrap').TCP.prototype.setKeepAlive = () => 0;

// Wine seems to make links and then doesn't know them. So a test that needs one shall fail there, and say why.
const noLinks = () => {
  throw new Error('Wine has no symbolic links');
};
fs.symlinkSync = noLinks;
fs.promises.symlink = async () => noLinks();
syncBuiltinESMExports();
