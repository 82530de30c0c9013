import { pageUrl } from '#platform/shell/urls.ts'
import { CLOUD_ORIGIN } from '#shared/net/cloud-origins.ts'
import { hasDesktopBridge } from '../host-bridge/host-kind.ts'

/** Where a person's own programs reach the network. Pages of the web come from there, too; those of the desktop don't. */
export function apiAddress(): string {
  const page = URL.parse(pageUrl())
  const isWeb = !hasDesktopBridge() && /^https?:$/.test(page?.protocol ?? '')
  return `${isWeb ? page?.origin : CLOUD_ORIGIN}/api/v1`
}
