import { pageSecurityPolicy, serversOfPage } from '#shared/net/page-policy.ts'
import { readRendererEnvConfig } from '../base/env.ts'
import { isProductionPackaged } from '../base/renderer-address.ts'

/** The policy of the program's own pages, which nobody may show in a frame. */
export function buildAppContentSecurityPolicy(pathname = '/'): string {
  const { cloudOrigin = '' } = readRendererEnvConfig()
  const cloud = isProductionPackaged() ? null : URL.parse(cloudOrigin)
  const ownCloud = cloud && /^https?:$/.test(cloud.protocol) ? [cloud.origin] : []
  const policy = pageSecurityPolicy([...ownCloud, ...serversOfPage(pathname)])
  return `${policy}; frame-ancestors 'none'`
}
