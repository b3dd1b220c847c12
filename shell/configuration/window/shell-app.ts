import { join } from 'node:path';
import { app, BrowserWindow, Menu, type MenuItemConstructorOptions, nativeImage, type NativeImage, Tray } from 'electron';
import { appInfo } from '../app-info';
import { isDev, type ShellAppConfig } from '../app-settings';
import { eLogger } from '../logger';
import { noteRunState } from '../run-note';
import { confinePage } from './confinement';
import { hideWindow } from './hide-window';
import { registerPageScheme } from './page-files';
import { showWindow } from './show-window';
import { WindowState } from './window-state';

const DEVELOPER_TOOLS_DELAY_MS = 400;

/** The application object: the one main window, the tray icon and the application menu. */
export class ShellApp {
  /** None on macOS. */
  TrayIcon?: Tray;
  private MainWindow?: BrowserWindow;
  private readonly spellChekerLanguages = ['en-US'];
  private readonly windowSetUps: ((window: BrowserWindow) => void)[] = [];

  /** Created before the platform is ready, which takes the page's scheme only until then. */
  constructor(
    private readonly configuration: ShellAppConfig,
    private readonly TrayMenuTemplate: MenuItemConstructorOptions[],
    private readonly AppMenuBarMenuTemplate: MenuItemConstructorOptions[],
  ) {
    registerPageScheme(configuration.customUrlScheme);
  }

  getMainWindow(): BrowserWindow | undefined {
    return this.MainWindow;
  }

  getCustomURLScheme(): string {
    return this.configuration.customUrlScheme;
  }

  /** Builds window, tray and menu, and starts loading the page without waiting for it. */
  init(): void {
    const window = this.createMainWindow();
    this.MainWindow = appInfo.focusWindow = window;
    if (this.configuration.trayIconAndMenuEnabled && !appInfo.isMac) this.TrayIcon ??= this.createTray();
    Menu.setApplicationMenu(Menu.buildFromTemplate(this.AppMenuBarMenuTemplate));

    const contents = window.webContents;
    contents.session.setSpellCheckerLanguages(this.spellChekerLanguages);
    confinePage(contents);
    contents.on('did-finish-load', () => window.setTitle(`${appInfo.appTitle} Messenger`));
    contents.on('dom-ready', () => {
      window.show();
      noteRunState('shown');
      if (isDev) setTimeout(() => contents.openDevTools(), DEVELOPER_TOOLS_DELAY_MS);
    });
    for (const setUp of this.windowSetUps) setUp(window);
    this.loadMainWindow(window);
  }

  /** Runs `setUp` on the main window, and on each one that `init` builds in its place later. */
  withEveryMainWindow(setUp: (window: BrowserWindow) => void): void {
    this.windowSetUps.push(setUp);
    if (this.MainWindow) setUp(this.MainWindow);
  }

  bringToFront(): void {
    if (this.MainWindow && !this.MainWindow.isDestroyed()) showWindow(this.MainWindow);
  }

  private createMainWindow(): BrowserWindow {
    const mainWindowState = new WindowState({ width: 1100, height: 759 });
    const window = new BrowserWindow({
      ...mainWindowState.bounds,
      minWidth: 766,
      minHeight: 541,
      show: false,
      autoHideMenuBar: true,
      title: appInfo.appTitle,
      icon: assetImage(appInfo.trayLogo),
      webPreferences: {
        preload: join(app.getAppPath(), 'preload.js'),
        contextIsolation: true,
        sandbox: true,
        nodeIntegration: false,
        spellcheck: true,
        backgroundThrottling: false,
      },
    });
    mainWindowState.follow(window);
    return window;
  }

  private createTray(): Tray {
    const tray = new Tray(assetImage(appInfo.trayLogo));
    tray.setToolTip(appInfo.appTitle);
    tray.setContextMenu(Menu.buildFromTemplate(this.TrayMenuTemplate));
    // A double click is a click first, and that has done it.
    tray.on('click', () => {
      const window = this.MainWindow;
      // On Linux a minimised window counts as visible.
      if (window?.isVisible() && !window.isMinimized()) hideWindow(window);
      else this.bringToFront();
    });
    return tray;
  }

  private loadMainWindow(window: BrowserWindow): void {
    window.loadURL(`${this.getCustomURLScheme()}://app/`).catch((error) => eLogger.error('The page did not load', error));
  }
}

export function assetImage(name: string): NativeImage {
  return nativeImage.createFromPath(join(app.getAppPath(), 'assets', name));
}
