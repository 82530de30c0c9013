import type { ShellPage } from '#platform/shell/types.ts'
import { APP_ORIGIN, originOf } from '#shared/ipc/trusted-origin.ts'
import { appPageUrl, resolveRendererUrl } from '../../base/env/renderer-address.ts'

/** Loads a page of the program. When its server doesn't have it, the built page takes its place, once. */
export function loadRendererWithFallback(page: ShellPage, entry: string): void {
  const url = resolveRendererUrl(entry)
  let mayFallBack = originOf(url) !== APP_ORIGIN
  const fallBack = (failed: string) => {
    if (!mayFallBack || originOf(failed) === APP_ORIGIN) return
    mayFallBack = false
    page.load(appPageUrl(entry))
  }
  page.on('load-failed', fallBack)
  page.on('navigated', (url, status) => {
    if (status >= 400) fallBack(url)
  })
  page.load(url)
}
