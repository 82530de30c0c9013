import { hostGlobals } from '../host-bridge/host-globals.ts'
import { hasDesktopBridge } from '../host-bridge/host-kind.ts'
import { readMobileInit } from '../host-bridge/phone-bridge.ts'

const KEY = 'vx.dev.wallet'

/**
 * Whether the developer's wallet is shown. The desktop program says so itself. Phones and the web have a switch of their
 * own in the browser, which counts in development builds alone.
 */
export function isWalletOn(): boolean {
  if (hasDesktopBridge()) return hostGlobals.VantrelDesktop?.initialState.devWallet === true
  const phone = readMobileInit()
  if (phone?.devWalletEnabled) return true
  const channel = phone?.channel
  const isDevelopment = channel === undefined ? isDevelopmentServer() : !['production', 'prod'].includes(channel)
  return isDevelopment && readSwitch() === '1'
}

/** Vite says it there, and nowhere else. */
const isDevelopmentServer = () => (import.meta as { readonly env?: { readonly DEV?: boolean } }).env?.DEV === true

function readSwitch(): string | null {
  try {
    return localStorage.getItem(KEY)
  } catch {
    return null // the browser keeps nothing for this page
  }
}
