import { classifyInferenceEndpoint, type EndpointClass, type EndpointPermissions } from './endpoint-class.ts'

export interface Qwen4EndpointUrls {
  readonly targetClass: EndpointClass
  readonly origin: string
  readonly chatCompletionsUrl: string
  readonly prefixPrewarmUrl: string
  readonly workspaceContextUrl: string
  readonly cancelUrl: string
  readonly propsUrl: string
  /** On another computer. */
  readonly isRemote: boolean
}

/** Where a server may be; on this computer unless the rest is allowed too. */
export interface EndpointPolicy extends EndpointPermissions {
  readonly allowRemote?: boolean
}

/** The addresses of a Qwen4 server, whichever of them `base` is. Fails for a place that prompts may not go to. */
export function resolveQwen4EndpointUrls(base: string, policy: EndpointPolicy = {}): Qwen4EndpointUrls {
  const { allowRemote, ...permissions } = policy
  const address = base.trim().replace(/\/+$/, '')
  if (!address) throw new Error('Quorlix Qwen4 provider requires a non-empty base URL.')
  const url = URL.parse(address)
  if (!url) throw new Error(`Invalid Quorlix Qwen4 base URL: ${base}`)
  const targetClass = classifyInferenceEndpoint(address, allowRemote ? permissions : {})
  refuse(url, targetClass, allowRemote)

  const { origin } = url
  const isRemote = targetClass !== 'loopback'
  const path = url.pathname.replace(/\/+$/, '')
  const chatPath = chatCompletionsPath(path)
  const root = origin + chatPath.replace(/(\/v1)?\/chat\/completions$/, '').replace(/\/+$/, '')
  return {
    targetClass,
    origin,
    chatCompletionsUrl: origin + chatPath,
    prefixPrewarmUrl: `${root}/v1/prefix-prewarm`,
    workspaceContextUrl: `${root}/v1/workspace-context`,
    cancelUrl: root + (isRemote ? '/v1/infer/cancel' : '/v1/cancel'),
    propsUrl: root + (isRemote ? '/v1/infer/props' : '/props'),
    isRemote,
  }
}

/** The path of the chat completions below the path of a base URL, which has no slash at its end. */
export function chatCompletionsPath(path: string): string {
  if (path.endsWith('/chat/completions')) return path
  return `${path || '/v1'}/chat/completions`
}

function refuse({ protocol, host, hostname }: URL, targetClass: EndpointClass, allowRemote?: boolean) {
  const isHere = ['127.0.0.1', 'localhost'].includes(hostname)
  if (targetClass === 'deny' && isHere && protocol !== 'http:') {
    throw new Error(`Quorlix Qwen4 provider only allows http:// loopback URLs (got ${protocol}).`)
  }
  if (targetClass === 'deny') {
    const allowed = 'only http:// loopback or verified Tailscale endpoints are permitted'
    throw new Error(`Quorlix Qwen4 provider refused disallowed endpoint "${protocol}//${host}" (${allowed}).`)
  }
  if (targetClass !== 'loopback' && !allowRemote) {
    throw new Error(`Quorlix Qwen4 provider only allows loopback hosts (127.0.0.1 or localhost), got "${hostname}".`)
  }
}
