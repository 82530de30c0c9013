import { hostGlobals } from '../../host-bridge/host-globals.ts'

interface CloudCall {
  readonly httpMethod: string
  readonly path: string
  readonly payload?: object
}

/** The cloud as a desktop's page reaches it, through its host. Where it has no answer, it is out of order. */
export function openCloud() {
  const cloud = { answers: {} as Readonly<Record<string, object>>, asked: [] as CloudCall[] }
  hostGlobals.__vxIdeBridge = { platform: 'linux', invokeIde: async () => ({ ok: false, error: '' }) }
  hostGlobals.__vxDesktopPostMessage = ({ id = '', method: _, ...call }) => {
    cloud.asked.push(call as unknown as CloudCall)
    const data = cloud.answers[call.path as string]
    queueMicrotask(() => hostGlobals.__vxAppRpc?.(id, data ? { ok: true, data } : { ok: false, status: 503 }))
  }
  return cloud
}
