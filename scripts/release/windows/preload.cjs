// Loaded into every Node.js under Wine, to replace what Wine lacks.
const { syncBuiltinESMExports } = require('node:module');
const fs = require('node:fs');

// Without this, no connection opens.
process.binding('tcp_wrap').TCP.prototype.setKeepAlive = () => 0;

// Wine reports that it has made a link, but the link doesn't work. So let tests that need one fail here, with the reason.
const noLinks = () => {
  throw new Error('Wine has no symbolic links');
};
fs.symlinkSync = noLinks;
fs.promises.symlink = async () => noLinks();
syncBuiltinESMExports();
