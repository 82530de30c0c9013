import type { Rect, ShellScreens } from '#platform/shell/types.ts'
import type { WindowPlacement } from '../../base/settings/desktop-store.ts'

/** So much of a window has to lie on a display, or a person couldn't get hold of it. */
const visibleWidth = 80
const visibleHeight = 40

/** Fits the place that a window had last to the displays that are there now. It is never larger than the main one. */
export function computeWindowBounds(
  saved: WindowPlacement | null,
  screens: ReturnType<ShellScreens['all']>,
): WindowPlacement {
  const { workArea: main } = screens.find(({ primary }) => primary) ?? screens[0]!
  if (!saved) {
    return {
      width: within(960, Math.round(0.8 * main.width), Math.min(main.width, 1440)),
      height: within(680, Math.round(0.84 * main.height), Math.min(main.height, 960)),
      isMaximized: false,
    }
  }
  const size = {
    width: within(720, saved.width, main.width),
    height: within(520, saved.height, main.height),
    isMaximized: saved.isMaximized,
  }
  const { x, y } = saved
  if (x === undefined || y === undefined) return size
  return screens.some(({ workArea }) => isVisible(x, y, workArea)) ? { x, y, ...size } : size
}

function isVisible(x: number, y: number, display: Rect): boolean {
  return (
    x + visibleWidth > display.x &&
    x < display.x + display.width - visibleWidth &&
    y + visibleHeight > display.y &&
    y < display.y + display.height - visibleHeight
  )
}

/** What there is room for comes before what is good to work in. */
const within = (least: number, wanted: number, most: number) => Math.min(Math.max(least, wanted), most)
