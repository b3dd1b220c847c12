import { contextBridge, ipcRenderer } from 'electron';

contextBridge.exposeInMainWorld('environment', ipcRenderer.sendSync('environment'));
