/*
 * Opens the main window with an environment read as JSON from a process variable. The listener and
 * the page files are set up before the page loads, so that its first requests find them.
 */
import { join } from 'node:path';
import { BrowserWindow, ipcMain } from 'electron';
import { createEnvironment, type Environment } from '@core/records';
import { pageAddress, servePageFiles } from '../services/page-files';

export async function openMainWindow(): Promise<void> {
  const given = JSON.parse(process.env['VELMORA_ENVIRONMENT'] ?? '{}') as Partial<Environment>;
  const environment = createEnvironment(given);
  // Setting returnValue answers a page that waits synchronously.
  ipcMain.on('environment', (event) => (event.returnValue = environment));
  servePageFiles([environment.apiBaseUrl]);

  const window = new BrowserWindow({
    width: 1100,
    height: 759,
    minWidth: 766,
    minHeight: 541,
    title: 'Velmora',
    webPreferences: { preload: join(__dirname, 'preload.js') },
  });
  window.webContents.setWindowOpenHandler(() => ({ action: 'deny' }));
  await window.loadURL(pageAddress);
}
