import { MINUTE_MS } from '../durations.ts';

/** Exported for the screens. */
export const SCREEN_VIEW_WINDOW_MS = 30 * MINUTE_MS;

/**
 * A till switches screens all day. Each screen is reported once per time window, with the views counted in between.
 * Exported for the screens.
 */
export function createScreenViewThrottle(windowMs = SCREEN_VIEW_WINDOW_MS) {
  const views = new Map<string, { sentAt: number; folded: number }>();
  let lastScreen: string | undefined;

  return (screen: string, nowMs: number): { send: boolean; repeatViews: number } => {
    if (screen === lastScreen) return { send: false, repeatViews: 0 };
    lastScreen = screen;
    const earlier = views.get(screen);
    if (earlier && nowMs - earlier.sentAt < windowMs) {
      earlier.folded += 1;
      return { send: false, repeatViews: 0 };
    }
    views.set(screen, { sentAt: nowMs, folded: 0 });
    return { send: true, repeatViews: earlier?.folded ?? 0 };
  };
}

/** Each tab of the settings counts as a screen of its own. Exported for the screens. */
export function screenKey(pathname: string, tab?: string | null): string {
  const path = pathname.endsWith('/') ? pathname : `${pathname}/`;
  return tab && /^[a-z][a-z0-9-]{0,40}$/.test(tab) && path.startsWith('/settings/') ? `${path}?tab=${tab}` : path;
}
