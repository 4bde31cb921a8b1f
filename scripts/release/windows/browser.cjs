// Takes the place of the installed browser: passes what the program says to a browser on this machine, and its answers back.
const { readFileSync } = require('node:fs');
const { connect, Socket } = require('node:net');

const port = Number(readFileSync(__filename.replace(/\.cjs$/, '.port'), 'utf8'));
const [incoming, outgoing] = [3, 4].map(fd => new Socket({ fd, readable: fd === 3, writable: fd === 4 }));
const browser = connect(port, '127.0.0.1');
browser.write(`${JSON.stringify(process.argv.slice(2))}\n`);
incoming.pipe(browser).pipe(outgoing);
for (const stream of [incoming, outgoing, browser]) stream.on('error', () => process.exit());
browser.on('close', () => process.exit());
incoming.on('close', () => process.exit());
