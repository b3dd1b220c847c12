import { luminanceOf, readableBehind } from './colours';
import type { Theme, ThemePreferences } from './theme-preferences';

const TEXT_COLOUR = { light: '#0F172A', dark: '#F1F5FC' };
const SAFE_BACKGROUND = { light: '#FFFFFF', dark: '#000000' };

/** Gives the page its colours. It knows nothing of Angular, which begins only after the window has been shown. */
export function showTheme(theme: Theme, { accent, paneBg, readabilityLock }: ThemePreferences): void {
  const { documentElement: root, body } = document;
  const shown = (stop: string) => (readabilityLock ? readableBehind(TEXT_COLOUR[theme], stop, SAFE_BACKGROUND[theme]) : stop);

  root.dataset['theme'] = body.dataset['theme'] = theme;
  root.style.setProperty('--accent', accent);
  root.style.setProperty('--badge-fg', luminanceOf(accent) < 0.5 ? '#FFFFFF' : TEXT_COLOUR.light);
  root.style.setProperty('--pane-bg-a', shown(paneBg[theme].a));
  root.style.setProperty('--pane-bg-b', shown(paneBg[theme].b));
}
