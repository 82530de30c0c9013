import { pageSecurityPolicy, serversOfPage } from '#shared/net/page-policy.ts'
import { readRendererEnvConfig } from '../../base/env/env.ts'
import { isProductionPackaged } from '../../base/env/renderer-address.ts'
import { voiceGateway, voiceOrigin } from '../../base/env/voice-origin.ts'

/** The policy of the program's own pages, which nobody may show in a frame. */
export function buildAppContentSecurityPolicy(pathname = '/'): string {
  const { cloudOrigin = '' } = readRendererEnvConfig()
  const cloud = isProductionPackaged() ? null : URL.parse(cloudOrigin)
  const ownCloud = cloud && /^https?:$/.test(cloud.protocol) ? [cloud.origin] : []
  const policy = pageSecurityPolicy([...ownCloud, ...ownVoice(), ...serversOfPage(pathname)])
  return `${policy}; frame-ancestors 'none'`
}

/** One that can't be used is told of when somebody wants to speak. */
function ownVoice(): readonly string[] {
  try {
    return [voiceOrigin(), voiceGateway()?.origin ?? []].flat()
  } catch {
    return []
  }
}
