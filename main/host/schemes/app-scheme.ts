import path from 'node:path'
import { resolveLiveWebUrl } from '../../base/env/renderer-address.ts'
import { pageLoadGate } from '../../base/quiet-gate.ts'
import { desktopShell } from '../../base/shell.ts'
import { buildAppContentSecurityPolicy } from './content-security.ts'
import { decoded, refusal } from './responses.ts'

/** Addresses of pages that don't name a file. */
const entries: Record<string, string> = {
  '': '/index.html',
  '/': '/index.html',
  '/worldwright': '/worldwright/index.html',
  '/worldwright/': '/worldwright/index.html',
}

/** Serves the built pages. The start of the program waits until the first of them has its files. */
export function registerAppScheme(rendererFolder: string): void {
  desktopShell.schemes.handle('vantrel', async (request) => {
    const { pathname } = new URL(request.url)
    pageLoadGate.requestStarted({ isScript: pathname.endsWith('.js') })
    try {
      const response = await serveAppSchemeRequest(request, rendererFolder)
      protectPage(response.headers, pathname)
      return response
    } finally {
      pageLoadGate.requestFinished()
    }
  })
}

export async function serveAppSchemeRequest(request: Request, rendererFolder: string): Promise<Response> {
  const url = new URL(request.url)
  const address = decoded(url.pathname)
  if (address === undefined) return refusal(400, 'Bad request')
  if (url.host !== 'app') return refusal(404, 'Not found')
  const file = path.join(rendererFolder, entries[address] ?? address)
  if (!file.startsWith(rendererFolder + path.sep)) return refusal(403, 'Forbidden')
  try {
    const response = await desktopShell.schemes.fetchFile(file, request.headers.get('range'))
    return file.endsWith('.html') && response.status === 200 ? await withoutBuiltPolicy(response) : response
  } catch {
    return refusal(404, 'Not found')
  }
}

/** Built pages hold a policy for servers that send none. It knows nothing of this computer's settings, and both would count. */
async function withoutBuiltPolicy(page: Response): Promise<Response> {
  const text = await page.text()
  const headers = new Headers(page.headers)
  headers.delete('content-length')
  return new Response(text.replace(/<meta http-equiv="Content-Security-Policy"[^>]*>/, ''), { headers })
}

/** Pages that come from the maker's site get the same protection as the built ones. */
export function protectLiveWebPages(): void {
  const page = resolveLiveWebUrl()
  if (page) desktopShell.schemes.onHeaders([`${new URL(page).origin}/`], (_, headers) => protectPage(headers))
}

function protectPage(headers: Headers, pathname?: string): void {
  headers.set('Content-Security-Policy', buildAppContentSecurityPolicy(pathname))
  headers.set('X-Content-Type-Options', 'nosniff')
}
