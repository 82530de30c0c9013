/*
 * Decides whether windows are put together without the graphics card, by the first rule that gives
 * an answer. Explicit switches in the environment come first, then the window system, then the
 * desktop. Driver files are looked for last, when the earlier rules have left the question open.
 */
import { existsSync } from 'node:fs'

/** Drivers whose windows stay black or flicker under Wayland when the graphics card puts them together. */
const troublesomeDrivers = ['/dev/nvidiactl', '/sys/module/nvidia_drm', '/proc/driver/nvidia/version']

/** Whether windows are put together without the graphics card. */
export function shouldDisableGpuCompositing(
  system: { platform: string; env: NodeJS.ProcessEnv; args: readonly string[]; exists?: (path: string) => boolean } = {
    platform: process.platform,
    env: process.env,
    args: process.argv,
  },
): boolean {
  const { platform, env, args, exists = existsSync } = system
  if (platform !== 'linux') return false
  if (readSwitch(env.VX_DISABLE_GPU_COMPOSITING)) return true
  const chosen = readSwitch(env.VX_LINUX_GPU_COMPOSITING)
  // The two variables point opposite ways: `off` here means that compositing is disabled, hence
  // the negation.
  if (chosen !== undefined) return !chosen

  // Matches both `--ozone-platform=x11` and `--ozone-platform-hint=x11`. An x11 argument wins over
  // a set `WAYLAND_DISPLAY`, because it returns before that is read.
  const asked = (name: string) => args.some((arg) => /^--ozone-platform(-hint)?=/.test(arg) && arg.endsWith(`=${name}`))
  if (asked('x11')) return false
  const isWayland = asked('wayland') || env.WAYLAND_DISPLAY?.trim() || plain(env.XDG_SESSION_TYPE) === 'wayland'
  if (!isWayland) return false
  if (plain(env.XDG_CURRENT_DESKTOP) === 'vantrelos' || env.VX_DESK_SOCKET) return true
  return troublesomeDrivers.some(exists)
}

/**
 * Has three outcomes: ` ON ` becomes `on` and gives true, `off` gives false, and an unset or
 * unknown value gives undefined, which leaves the choice to later rules.
 */
function readSwitch(value: string | undefined): boolean | undefined {
  if (['1', 'true', 'on', 'yes'].includes(plain(value))) return true
  if (['0', 'false', 'off', 'no'].includes(plain(value))) return false
}

const plain = (value: string | undefined) => value?.trim().toLowerCase() ?? ''
