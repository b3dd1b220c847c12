// Makes the shell, and only the shell, believe that it runs on Windows: the stand-in is loaded before.
require('../../../dist/electron-stand-in/index.js');
Object.defineProperty(process, 'platform', { value: 'win32' });
