/*
 * Runs `shouldDisableGpuCompositing` through a table of environments, arguments and driver files.
 * Each row is checked twice, once as Linux against its expected value and once as macOS, where the
 * answer has to be false.
 */
import { expect, test } from 'vitest'
import { shouldDisableGpuCompositing } from './gpu-compositing.ts'

const wayland = { WAYLAND_DISPLAY: 'wayland-0' }

test.for<[disabled: boolean, env: NodeJS.ProcessEnv, args?: string[], drivers?: string[]]>([
  [false, {}],
  [false, wayland],
  [false, { XDG_SESSION_TYPE: 'x11' }, [], ['/dev/nvidiactl']],
  [true, wayland, [], ['/dev/nvidiactl']],
  [true, { XDG_SESSION_TYPE: 'Wayland' }, [], ['/sys/module/nvidia_drm']],
  [true, {}, ['--ozone-platform=wayland'], ['/dev/nvidiactl']],
  [false, wayland, ['--ozone-platform=x11'], ['/dev/nvidiactl']],
  [false, { ...wayland, VX_LINUX_GPU_COMPOSITING: ' ON ' }, [], ['/dev/nvidiactl']],
  [true, { VX_LINUX_GPU_COMPOSITING: 'off' }],
  [true, { VX_DISABLE_GPU_COMPOSITING: 'yes', VX_LINUX_GPU_COMPOSITING: 'on' }],
  [true, { ...wayland, XDG_CURRENT_DESKTOP: 'VantrelOS' }],
])('%s for %j %j %j', ([disabled, env, args = [], drivers = []]) => {
  // Stands in for the disk, so the drivers of the machine that runs the tests have no say.
  const exists = (path: string) => drivers.includes(path)
  expect(shouldDisableGpuCompositing({ platform: 'linux', env, args, exists })).toBe(disabled)
  // Holds even for rows with an explicit switch, since the platform is checked before the
  // environment.
  expect(shouldDisableGpuCompositing({ platform: 'darwin', env, args, exists })).toBe(false)
})
