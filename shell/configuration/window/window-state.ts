import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { app, type BrowserWindow, type Rectangle, screen, type Size } from 'electron';
import { writePrivateFile } from '../../services/storage/private-file';

/** Dragging a window reports every step. */
const SAVE_DELAY_MS = 300;
/** Some systems count a window's invisible edge. */
const EDGE = 10;
/** A desktop's first window lies so far aside for each other one that runs already, since it would cover them exactly. */
const STEP = 48;

interface Remembered {
  bounds: Rectangle;
  isMaximized: boolean;
  isFullScreen: boolean;
}

/** The main window's place and size, remembered from one start to the next. */
export class WindowState {
  private readonly file = join(app.getPath('userData'), 'window-state.json');
  private remembered = this.read();
  private pendingSave?: NodeJS.Timeout;

  constructor(private readonly defaultSize: Size) {}

  /** Without a place, and no larger than the screen, when the one that it lay on has gone or has shrunk. */
  get bounds(): Size | Rectangle {
    const bounds = this.remembered?.bounds;
    const aside = STEP * Number(process.env['VELMORA_DESKTOPS_BEFORE'] ?? 0);
    if (!bounds) return aside ? { x: aside, y: aside, ...this.defaultSize } : this.defaultSize;
    const { workArea } = screen.getDisplayMatching(bounds);
    if (liesWithin(bounds, workArea)) return bounds;
    return { width: Math.min(bounds.width, workArea.width), height: Math.min(bounds.height, workArea.height) };
  }

  follow(window: BrowserWindow): void {
    const { isMaximized, isFullScreen } = this.remembered ?? {};
    // Maximising shows a window, which must wait for its page.
    window.once('show', () => {
      if (isMaximized) window.maximize();
      if (isFullScreen) window.setFullScreen(true);
    });

    const remember = () => {
      if (window.isMinimized() || !window.isVisible()) return;
      this.remembered = {
        bounds: window.getNormalBounds(),
        isMaximized: window.isMaximized(),
        isFullScreen: window.isFullScreen(),
      };
      this.pendingSave ??= setTimeout(() => this.save(), SAVE_DELAY_MS);
    };
    window.on('move', remember).on('resize', remember);
    window.on('maximize', remember).on('unmaximize', remember);
    window.on('enter-full-screen', remember).on('leave-full-screen', remember);
    app.on('quit', () => this.save());
  }

  private save(): void {
    if (!this.pendingSave) return;
    clearTimeout(this.pendingSave);
    this.pendingSave = undefined;
    writePrivateFile(this.file, JSON.stringify(this.remembered));
  }

  private read(): Remembered | undefined {
    try {
      const remembered = JSON.parse(readFileSync(this.file, 'utf8')) as Remembered;
      const { x, y, width, height } = remembered.bounds;
      return [x, y, width, height].every(Number.isInteger) ? remembered : undefined;
    } catch {
      return undefined;
    }
  }
}

function liesWithin({ x, y, width, height }: Rectangle, area: Rectangle): boolean {
  const [right, bottom] = [x + width - area.x - area.width, y + height - area.y - area.height];
  return Math.max(area.x - x, area.y - y, right, bottom) <= EDGE;
}
