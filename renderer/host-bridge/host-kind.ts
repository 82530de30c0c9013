import { getIdeBridge } from './ide-bridge.ts'

const elsewhere = ['web', 'ios', 'android']

/**
 * Whether a desktop program shows the page. It holds the person's session and asks the cloud for the page. A page of the
 * web may have a bridge to a workspace too, and asks the cloud itself.
 */
export function hasDesktopBridge(): boolean {
  const bridge = getIdeBridge()
  return bridge !== null && !elsewhere.includes(bridge.platform)
}
