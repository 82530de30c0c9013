import { hostGlobals, type IdeBridge } from './host-globals.ts'

/** Null in a browser that shows the page by itself. */
export function getIdeBridge(): IdeBridge | null {
  const { __vxIdeBridge: given, VantrelDesktop: desktop } = hostGlobals
  if (given) return given
  return desktop ? { platform: 'desktop-shell', invokeIde: desktop.ide.invoke, onIdeEvent: desktop.ide.onEvent } : null
}
