/** By these, programs on Linux find the screen of whoever starts them. */
const variables = ['DISPLAY', 'WAYLAND_DISPLAY', 'XAUTHORITY'] as const

export type ScreenAddress = { [Name in (typeof variables)[number]]?: string }

/** Takes an environment, or what another process says of its own. */
export function readScreenAddress(given: object | null | undefined): ScreenAddress {
  if (process.platform !== 'linux') return {}
  const isKnown = ([name, value]: [string, unknown]) =>
    variables.some((known) => known === name) && typeof value === 'string' && value !== ''
  return Object.fromEntries(Object.entries(given ?? {}).filter(isKnown))
}

/** Whether programs show their windows by Wayland there. Where X is there as well, the kind of session decides. */
export function isOnWayland({ DISPLAY, WAYLAND_DISPLAY, XDG_SESSION_TYPE }: NodeJS.ProcessEnv): boolean {
  return process.platform === 'linux' && !!WAYLAND_DISPLAY && (!DISPLAY || XDG_SESSION_TYPE === 'wayland')
}

/** What this process starts from now on appears there. Tells whether that is another screen than before. */
export function goToScreen(address: ScreenAddress, env: NodeJS.ProcessEnv): boolean {
  const { DISPLAY, WAYLAND_DISPLAY } = address
  if (!DISPLAY && !WAYLAND_DISPLAY) return false
  const isOther = !(DISPLAY && DISPLAY === env.DISPLAY) && !(WAYLAND_DISPLAY && WAYLAND_DISPLAY === env.WAYLAND_DISPLAY)
  if (isOther) for (const name of variables) delete env[name]
  Object.assign(env, address) // the same screen may have another key after a new login
  return isOther
}
