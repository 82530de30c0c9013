/*
 * Maps a model id to one of four named backends, and builds for each the functions that find its
 * address, shape its request and word its status. The provider picks a name with `backendOfModel`,
 * awaits `getBaseUrl`, turns the result into an endpoint with `chatUrl`, and passes the body
 * through `shape` before it tells what `asking` says. Nothing about a server is kept here: the
 * closures ask the options again at each call, so a change of model, name or effort shows in the
 * next request without building the backends anew. After a failure the retry logic reads
 * `restart`, `retryDelayMs` and `getForeign` from the same record.
 */
import type { JsonRecord } from '#shared/json/fields.ts'
import { isErgoLocalModelId, isErgoRemoteModelId, isQwen4ModelId } from '#shared/models/model-ids.ts'
import { pickerModels } from '#shared/models/picker-models.ts'
import { resolveQwen4EndpointUrls } from '../../exec/routing/endpoint-urls.ts'
import type { ForeignModel } from '../../local-servers/qwen4/chat-model.ts'
import { otherThanQwen4 } from '../../local-servers/qwen4/served-model.ts'
import type { TurnStatus } from '../kit/callbacks.ts'
import {
  type ShapeOptions,
  shapeErgoRequest,
  shapeQwen4Request,
  shapeZuzuravRequest,
  zuzuravReasoningEffort,
} from '../kit/request-shapers.ts'
import type { QuorlixProviderOptions } from './options.ts'
import { assertErgoServerUrl, assertQuorlixLoopbackUrl } from './server-urls.ts'

/** Without the session. */
export type Status = Omit<TurnStatus, 'sessionId'>

/** One of the servers behind the provider. */
export interface Backend {
  /** What its requests are counted under. */
  readonly modelId: string
  /**
   * May wait until a server is up. The address it gives isn't an endpoint yet and has to go
   * through `chatUrl`, which may refuse it by throwing.
   */
  readonly getBaseUrl: (sessionId: string) => Promise<string>
  readonly chatUrl: (baseUrl: string) => string
  readonly getApiKey?: () => string | null | undefined
  /**
   * Gets the engine's body and gives the one for this server. The provider may still change the
   * result to a plainer form before it is sent.
   */
  readonly shape: (body: JsonRecord, options: ShapeOptions) => JsonRecord
  /** What answers in the place of the model, if it's a server of another make. */
  readonly getForeign?: () => ForeignModel | undefined
  /** What people call whatever answers in its place. */
  readonly getServedName?: () => string | undefined
  /** What a person reads until the server is there, and then until it answers. */
  readonly starting: Status
  /**
   * Takes the finished JSON text and not the object, so that a size told to the person is that of
   * what is really sent.
   */
  readonly asking: (body: string) => Status
  /** Says more of the start than `starting`. */
  readonly getStartupStatus?: () => Status | null | undefined
  /**
   * Asked when an answer arrives, and passed on with the telemetry as `isDuzezeActive`.
   */
  readonly isDrafting: () => boolean
  /** Its answers are counted when it doesn't do it itself. */
  readonly isCounted: boolean
  /**
   * The wait before a passing failure is tried again. Where there is a `restart`, it begins after
   * that has finished.
   */
  readonly retryDelayMs: number
  /** Absent when the server is somebody else's. */
  readonly restart?: (sessionId: string) => Promise<unknown>
}

/**
 * These names are the keys of the record below. A new one needs an entry there, and a case in
 * `backendOfModel` if it is to be found by its model id.
 */
export type BackendName = 'qwen4' | 'ergo_local' | 'ergo' | 'zuzurav'

/** Undefined for a model that isn't one of the named. */
export function backendOfModel(modelId: string): BackendName | undefined {
  // Zuzurav has no test here: its id gives undefined, and the caller decides what that means. In
  // the provider it ends as "zuzurav" unless a request beside a turn finds the session's last
  // backend first.
  if (isQwen4ModelId(modelId)) return 'qwen4'
  if (isErgoLocalModelId(modelId)) return 'ergo_local'
  return isErgoRemoteModelId(modelId) ? 'ergo' : undefined
}

export function createBackends(options: QuorlixProviderOptions): Readonly<Record<BackendName, Backend>> {
  // The engine's options may lack the getter, or the getter may have nothing to tell; both cases
  // give "medium".
  const effort = () => options.getReasoningEffort?.() ?? 'medium'
  const qwen4Name = () => options.getQwen4ModelDisplayName?.() ?? pickerModels.qwen4.name
  // A served name means that the person's own server stands in for Qwen4. It changes only the
  // wording of the statuses below, while `getForeign` decides how answers and failures are
  // handled.
  const isOwnServer = () => options.getServedModel?.().name !== undefined
  const ergoServed = () => options.getErgoModel?.()?.name
  // The name falls back for display only. `getServedName` below uses `ergoServed`, so it stays
  // undefined while no other model is known.
  const ergoName = () => ergoServed() ?? 'Zozi 1.1R'
  return {
    qwen4: {
      modelId: 'qwen4-35b-a3b',
      getBaseUrl: options.ensureQwen4ServerBaseUrl,
      chatUrl: (baseUrl) => resolveQwen4EndpointUrls(baseUrl).chatCompletionsUrl,
      // `shaping` is spread first, so effort, vision and model always come from the current
      // options, whatever the caller passes.
      shape: (body, shaping) =>
        shapeQwen4Request(body, {
          ...shaping,
          reasoningEffort: effort(),
          visionReady: options.isQwen4VisionReady?.() ?? false,
          model: options.getServedModel?.(),
        }),
      getForeign: () => options.getServedModel?.().foreign,
      getServedName: () => otherThanQwen4(qwen4Name()),
      // A getter, not a plain value: the name and the kind of server are read when the status is
      // told. A fixed object would keep what was true when the backends were created.
      get starting() {
        const server = isOwnServer() ? 'your own server' : 'local Quorlix server'
        return { phase: `Preparing ${qwen4Name()}…`, detail: `Checking ${server}` }
      },
      asking: (body) => {
        // Counts characters per 1024, so it is near the size in bytes only for mostly ASCII text.
        // 10,000 characters give 9.77 and read as 10 KB; 300 give 0.29, which rounds to 0 and is
        // lifted to 1.
        const size = Math.max(1, Math.round(body.length / 1024))
        const place = isOwnServer() ? '' : ' · Local'
        return { phase: 'Sending prompt…', detail: `${qwen4Name()}${place} (~${size} KB)` }
      },
      getStartupStatus: options.getQwen4StartupStatus,
      isDrafting: () => options.isQwen4MtpActive?.() ?? false,
      isCounted: true,
      retryDelayMs: 250,
      restart: options.restartQwen4Server,
    },
    ergo_local: {
      modelId: 'quorlix/ergo-e32-maya-s',
      getBaseUrl: options.ensureErgoLocalServerBaseUrl,
      chatUrl: assertErgoServerUrl,
      shape: (body, shaping) => shapeErgoRequest(body, 'ergo-e32-maya-s', shaping),
      starting: { phase: 'Starting Zozi 1.1R…', detail: 'Local Metal 4 runtime' },
      asking: () => ({ phase: 'Prefilling prompt…', detail: 'Zozi 1.1R · Local Metal 4' }),
      isDrafting: () => true,
      isCounted: true,
      retryDelayMs: 300,
      restart: options.restartErgoLocalServer,
    },
    ergo: {
      modelId: 'quorlix/ergo-1.1t',
      // The option answers at once, but the provider awaits every backend alike. As the function
      // is async, an error thrown inside reaches it as a rejection.
      getBaseUrl: async () => options.resolveErgoServerBaseUrl(),
      chatUrl: assertErgoServerUrl,
      getApiKey: options.getErgoApiKey,
      shape: (body, shaping) => shapeErgoRequest(body, 'ergo-1.1t', { ...shaping, model: options.getErgoModel?.() }),
      getForeign: () => options.getErgoModel?.()?.foreign,
      getServedName: ergoServed,
      get starting() {
        return { phase: `Connecting to ${ergoName()}…`, detail: 'Remote inference endpoint' }
      },
      asking: () => ({ phase: 'Waiting for response…', detail: ergoName() }),
      // True as long as no other model is known to answer in Ergo's place.
      isDrafting: () => options.getErgoModel?.() === undefined,
      isCounted: true,
      retryDelayMs: 400,
    },
    zuzurav: {
      modelId: 'quorlix/zuzurav-2-mini',
      getBaseUrl: options.ensureServerBaseUrl,
      chatUrl: assertQuorlixLoopbackUrl,
      // The effort is first translated by `zuzuravReasoningEffort`, unlike for Qwen4, whose shaper
      // gets it as it is.
      shape: (body, shaping) =>
        shapeZuzuravRequest(body, { ...shaping, reasoningEffort: zuzuravReasoningEffort(effort()) }),
      starting: { phase: 'Starting Zuzurav 2 Mini…', detail: 'Checking local Quorlix server' },
      asking: () => ({ phase: 'Prefilling prompt…', detail: 'Zuzurav 2 Mini · Local' }),
      isDrafting: () => options.isDuzezeActive?.() ?? false,
      isCounted: false,
      retryDelayMs: 250,
      restart: options.restartServer,
    },
  }
}
