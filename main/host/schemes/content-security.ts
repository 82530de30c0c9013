import { pageSecurityPolicy } from '#shared/net/page-policy.ts'
import { readRendererEnvConfig } from '../base/env.ts'
import { isProductionPackaged } from '../base/renderer-address.ts'

/** The policy of the program's own pages, which nobody may show in a frame. */
export function buildAppContentSecurityPolicy(): string {
  const { cloudOrigin = '' } = readRendererEnvConfig()
  const cloud = isProductionPackaged() ? null : URL.parse(cloudOrigin)
  const policy = pageSecurityPolicy(cloud && /^https?:$/.test(cloud.protocol) ? [cloud.origin] : [])
  return `${policy}; frame-ancestors 'none'`
}
