// Takes the place of the calls program: notes its start and what it is sent, and exits with the code that it is told.
import { appendFileSync, readFileSync, statSync } from 'node:fs';
import { createServer } from 'node:net';

const note = (entry) => appendFileSync(process.env.PROGRAM_NOTES, `${JSON.stringify(entry)}\n`);
const launchFile = process.argv[process.argv.indexOf('--path') + 1];
const start = { pid: process.pid, launchFile, mode: statSync(launchFile).mode & 0o777, text: readFileSync(launchFile, 'utf8') };
let connections = 0;

createServer((socket) => {
  const connection = ++connections;
  socket.on('error', () => undefined);
  socket.on('data', (data) => {
    const code = /"exitWith":(\d+)/.exec(data)?.[1];
    if (code) process.exit(Number(code));
    note({ request: { connection, text: String(data) } });
  });
}).listen(Number(process.env.CALLS_PORT), 'localhost', () => note({ start }));
