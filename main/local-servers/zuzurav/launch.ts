import path from 'node:path'

/** Which model `quorlix-zuzurav-serve` is to serve, and how. */
export interface ZuzuravLaunchRequest {
  /** The catalogue's id; of an overlay its own. */
  readonly variantId: string
  readonly modelPath: string
  /** What lies over the model. */
  readonly loraPath: string | null
  readonly ctxTokens: number
  /** Drafts tokens ahead, unless this is false. */
  readonly duzezeEnabled?: boolean
  readonly duzezeMtpPath: string | null
}

const idleExitSeconds = 300
const maxBodyMB = 8

/** Requests with the same key are served by the same start. */
export const requestKey = (request: ZuzuravLaunchRequest): string =>
  [
    request.variantId,
    request.modelPath,
    request.loraPath ?? '',
    request.ctxTokens,
    isDrafting(request) ? 1 : 0,
    request.duzezeMtpPath ?? '',
  ].join('|')

export const isDrafting = ({ duzezeEnabled = true }: ZuzuravLaunchRequest): boolean => duzezeEnabled

export const buildSpawnArgs = (request: ZuzuravLaunchRequest, port: number, kernelsPath: string | null): string[] => [
  ...['--model', request.modelPath],
  ...(kernelsPath ? ['--kernels', kernelsPath] : []),
  ...['--model-id', request.variantId],
  ...['--host', '127.0.0.1'],
  ...['--port', `${port}`],
  ...['--ctx', `${request.ctxTokens}`],
  ...['--idle-exit-s', `${idleExitSeconds}`],
  ...['--max-body-mb', `${maxBodyMB}`],
  ...(request.loraPath ? ['--lora', request.loraPath] : []),
]

/** The server finds a drafter in the model's own folder by itself. */
export function drafterEnv(request: ZuzuravLaunchRequest, env: NodeJS.ProcessEnv): NodeJS.ProcessEnv {
  const { INK_DUZEZE: _, INK_MTP_PATH: __, ...rest } = env
  if (!isDrafting(request)) return { ...rest, INK_DUZEZE: '0' }
  const { duzezeMtpPath, modelPath } = request
  const isElsewhere = duzezeMtpPath && path.dirname(duzezeMtpPath) !== path.dirname(modelPath)
  return isElsewhere ? { ...rest, INK_MTP_PATH: duzezeMtpPath } : rest
}
