import { APP_ORIGIN, originOf } from '#shared/ipc/trusted-origin.ts'
import { CLOUD_ORIGIN } from '#shared/net/cloud-origins.ts'
import { logNonFatalError } from '#shared/text/non-fatal.ts'
import { desktopShell } from '../shell.ts'
import { readRendererEnvConfig } from './env.ts'
import { isSmokeExit } from './smoke-env.ts'

/** Fixed by the build: it decides which pages are trusted, so the environment can't change it. */
export const desktopChannel = 'prod'

export const isProductionPackaged = () => desktopShell.app.isPackaged

/** The program's own page for an entry such as `index.html?mode=popout`. */
export const appPageUrl = (entry: string) => new URL(entry, `${APP_ORIGIN}/`).href

/** What a window loads for an entry: the built page, or during development one from a server. */
export function resolveRendererUrl(entry: string): string {
  const server = resolveDevRendererOrigin()
  if (server && isBareOrigin(server)) return new URL(entry, server).href
  const page = server ?? resolveLiveWebUrl()
  return page ? withQueryOf(entry, page) : appPageUrl(entry)
}

/** The origin of the page that a window loads. */
export function rendererOrigin(entry: string): string {
  return originOf(resolveRendererUrl(entry)) ?? APP_ORIGIN
}

/** Where pages come from during development. */
export function resolveDevRendererOrigin(): string | undefined {
  const { devRendererUrl, webOrigin } = readRendererEnvConfig()
  const server = desktopShell.app.isPackaged ? undefined : (devRendererUrl ?? webOrigin)
  if (!server || originOf(server)) return server
  logNonFatalError('desktop/renderer-address', new Error(`Not a web address: ${server}`))
}

/** The pages of the maker's site, for runs from source that ask for them. */
export function resolveLiveWebUrl(): string | undefined {
  const { desktopLiveWeb, desktopOffline } = readRendererEnvConfig()
  const isAsked = desktopLiveWeb && !desktopOffline && !isSmokeExit()
  return isAsked && !desktopShell.app.isPackaged && !resolveDevRendererOrigin() ? `${CLOUD_ORIGIN}/app` : undefined
}

const isBareOrigin = (url: string) => new URL(url).pathname === '/'

function withQueryOf(entry: string, page: string): string {
  const url = new URL(page)
  for (const [name, value] of new URL(entry, page).searchParams) url.searchParams.set(name, value)
  return url.href
}
