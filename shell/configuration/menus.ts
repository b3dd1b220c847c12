/*
 * Builds the templates of the tray menu and the menu bar, and exports the edit items on their own.
 * Labels and the choice of Mac items are read from appInfo once, when the module loads, so it must
 * be filled before that; the window is looked up at each click.
 */
import type { MenuItemConstructorOptions } from 'electron';
import { appInfo } from './app-info';
import { eLogger } from './logger';
import { quitApp } from './quitting';
import { hideWindow } from './window/hide-window';
import { showWindow } from './window/show-window';

export const separator: MenuItemConstructorOptions = { type: 'separator' };
/**
 * Stands alone so that a menu can offer copying without cutting and pasting.
 */
export const copyItem: MenuItemConstructorOptions = { label: 'Copy', role: 'copy', accelerator: 'CmdOrCtrl+C' };
export const editItems: MenuItemConstructorOptions[] = [
  { label: 'Cut', role: 'cut', accelerator: 'CmdOrCtrl+X' },
  copyItem,
  { label: 'Paste', role: 'paste', accelerator: 'CmdOrCtrl+V' },
  { label: 'Select All', role: 'selectAll', accelerator: 'CmdOrCtrl+A' },
];

/** With its own key, Plus, "Zoom In" would want Shift on most keyboards, and none hears the number pad. */
const otherZoomKeys: MenuItemConstructorOptions[] = [
  { role: 'zoomIn', accelerator: 'CmdOrCtrl+=', visible: false },
  { role: 'zoomIn', accelerator: 'CmdOrCtrl+numadd', visible: false },
  { role: 'zoomOut', accelerator: 'CmdOrCtrl+numsub', visible: false },
];

/** The keys that every program on a Mac has. */
const macItems: MenuItemConstructorOptions[] = [
  { role: 'hide', visible: false },
  { role: 'minimize', visible: false },
];

/**
 * With no window, Show and Hide do nothing.
 */
export const trayMenuTemplate: MenuItemConstructorOptions[] = [
  { label: 'Show', click: () => appInfo.focusWindow && showWindow(appInfo.focusWindow) },
  { label: 'Hide', click: () => appInfo.focusWindow && hideWindow(appInfo.focusWindow) },
  separator,
  {
    label: `Quit ${appInfo.appFullName}`,
    click: () => {
      quitApp();
      // Still reached: quitApp only starts a timer of 500 ms and returns, so this line is written
      // before the exit.
      eLogger.info('Killing Halyard process');
    },
  },
];

/**
 * Exit calls quitApp instead of using the quit role, so the page is told and can answer before the
 * process ends. The extra zoom keys and the Mac items are hidden and serve only through their
 * shortcuts.
 */
export const appMenuBarMenuTemplate: MenuItemConstructorOptions[] = [
  {
    label: appInfo.appFullName,
    submenu: [
      { label: `About ${appInfo.appFullName}`, role: 'about' },
      separator,
      { label: 'Undo', role: 'undo', accelerator: 'CmdOrCtrl+Z' },
      { label: 'Redo', role: 'redo', accelerator: 'Shift+CmdOrCtrl+Z' },
      separator,
      ...editItems,
      separator,
      { role: 'zoomIn' },
      { role: 'zoomOut' },
      { role: 'resetZoom' },
      ...otherZoomKeys,
      separator,
      { label: 'Developer Tool', accelerator: 'CmdOrCtrl+Shift+D', click: () => appInfo.focusWindow?.webContents.openDevTools() },
      { label: `Exit ${appInfo.appFullName}`, accelerator: 'CmdOrCtrl+Q', click: quitApp },
      ...(appInfo.isMac ? macItems : []),
    ],
  },
];
