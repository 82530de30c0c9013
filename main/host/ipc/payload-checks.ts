/*
 * Holds the checks for payloads that pages send about local models, the swarm and the use of the
 * computer. Each is made by `payloadCheck` from a shape and a function that settles what the shape
 * can't express, such as limits, fields that depend on each other and defaults. Data goes through
 * the shape first, so the settling step works on texts that are already trimmed and numbers that
 * are finite. A refusal is returned as a value with one sentence, and the first rule that is
 * broken decides which.
 */
import { Result, Schema } from 'effect'
import { isLoopbackHost } from '#shared/net/loopback.ts'

/** What a page sent, in the form that the program uses, or the sentence that refuses it. */
export type PayloadCheck<Value> = { ok: true; value: Value } | { ok: false; error: string }

/**
 * Reads payloads of one shape; fields that the shape doesn't name are dropped. `settle` then looks at what the fields
 * say and gives the value, or a text that refuses the payload. Without `malformed` the decoder says what is wrong.
 */
function payloadCheck<Payload, Value extends object>(
  shape: Schema.Codec<Payload, unknown>,
  malformed: string | undefined,
  settle: (payload: Payload) => Value | string,
): (payload: unknown) => PayloadCheck<Value> {
  // Made once for each shape, when the check is defined, and used again for each payload.
  const decode = Schema.decodeUnknownResult(shape)
  return (payload) => {
    const decoded = decode(payload)
    if (Result.isFailure(decoded)) return { ok: false, error: malformed ?? decoded.failure.message }
    const settled = settle(decoded.success)
    // A text means refusal, which is why `Value` has to be an object: a check whose good value was
    // a text could not be told apart.
    return typeof settled === 'string' ? { ok: false, error: settled } : { ok: true, value: settled }
  }
}

const flag = Schema.optional(Schema.Boolean)
const number = Schema.optional(Schema.Finite)
/**
 * Trims while decoding, so a text of blanks arrives as `''` and later tests for emptiness need no
 * trimming.
 */
const text = Schema.optional(Schema.Trim)

/** Leaves out the texts that nothing was written into. */
function withoutEmptyTexts<Payload extends object>(payload: Payload): Partial<Payload> {
  // Only `''` is left out. `false`, 0 and `null` are things that a page has said, and stay.
  return Object.fromEntries(Object.entries(payload).filter(([, value]) => value !== '')) as Partial<Payload>
}

/**
 * Absent texts count as empty. Line breaks at the ends of a trimmed text are gone by now, so those
 * found here stand within it; a NUL is found anywhere, as trimming leaves it.
 */
const hasControlCharacters = (...texts: (string | undefined)[]) => texts.some((text) => /[\r\n\0]/.test(text ?? ''))

/** An organisation and a model, as in `Qwen/Qwen3-8B-GGUF`. */
const isRepoId = (text: string) => /^[A-Za-z0-9][\w.-]{0,95}\/[A-Za-z0-9][\w.-]{0,95}$/.test(text)

// Local models

export const validateLocalModelBootstrapPayload = payloadCheck(
  Schema.Struct({ enabled: Schema.Boolean }),
  'Invalid local model bootstrap payload (expected boolean enabled).',
  (bootstrap) => bootstrap,
)

/**
 * An `activeLoraId` of `null` is kept and stays distinct from an absent one. A blank `modelId`
 * fits the shape, and is refused only afterwards with its own sentence.
 */
export const validateLocalModelEntryConfigPayload = payloadCheck(
  Schema.Struct({
    modelId: Schema.Trim,
    contextTokens: number,
    mtpEnabled: flag,
    visionEnabled: flag,
    activeLoraId: Schema.optional(Schema.NullOr(Schema.String)),
    reasoningEffort: Schema.optional(Schema.Literals(['off', 'low', 'medium', 'high', 'xhigh'])),
  }),
  'Invalid localModelSetEntryConfig payload.',
  (config) => (config.modelId ? config : 'modelId must be a non-empty string.'),
)

/**
 * A blank path becomes `null`, so whoever gets the value has a single form for no path.
 */
export const validateLocalModelLoraPayload = payloadCheck(
  Schema.Struct({ loraPath: Schema.NullOr(Schema.Trim), scale: number, fallbackRestart: flag }),
  'Invalid localModelSetLora payload.',
  (lora) => ({ ...lora, loraPath: lora.loraPath || null }),
)

export const validateQwen4CompanionPayload = payloadCheck(
  Schema.Struct({
    companionId: Schema.Literals(['qwen4-mtp-q4km', 'qwen4-mmproj-bf16']),
    enabled: flag,
    autoDownload: flag,
  }),
  'Invalid Qwen4 companion payload (expected companionId "qwen4-mtp-q4km" or "qwen4-mmproj-bf16").',
  (companion) => companion,
)

/**
 * Blanks around the key are forgiven, blanks within it are not: ` 12345678` is taken as its 8
 * characters, `1234 5678` is refused.
 */
export const validateDriftmarkKeyPayload = payloadCheck(
  Schema.Struct({ key: Schema.Trim }),
  'Invalid localModelSetDriftmarkKey payload.',
  ({ key }) => (/^\S{8,256}$/.test(key) ? { key } : 'Driftmark key must be 8..256 non-whitespace characters.'),
)

// The swarm that shares models

export const validateSwarmConfigPayload = payloadCheck(
  Schema.Struct({ seedEnabled: flag, maxUploadMbps: number, maxDownloadMbps: number, hfFirst: flag }),
  'Invalid localModelSetSwarmConfig payload.',
  (config) => {
    // An absent speed counts as 0 and passes, as does 0 itself. `find` stops at the first negative
    // one, so a single name gets into the sentence.
    const tooSmall = (['maxUploadMbps', 'maxDownloadMbps'] as const).find((name) => (config[name] ?? 0) < 0)
    return tooSmall ? `${tooSmall} must be >= 0.` : config
  },
)

const actionsOnAll = ['pauseAll', 'resumeAll', 'reannounceAll'] as const
/**
 * These need a target. The shape takes its actions from both lists, so a new one has to be put
 * into the list that fits, or the demand for a target goes wrong.
 */
const actionsOnOne = ['pause', 'resume', 'verify', 'reannounce', 'detach', 'revealInFinder'] as const

export const validateSwarmActionPayload = payloadCheck(
  Schema.Struct({ action: Schema.Literals([...actionsOnAll, ...actionsOnOne]), torrentId: text, filePath: text }),
  'Invalid localModelSwarmAction payload.',
  ({ action, ...target }) => {
    const { torrentId, filePath } = target
    const needsTarget = actionsOnOne.some((name) => name === action)
    if (needsTarget && !torrentId && !filePath) return `Action "${action}" requires torrentId or filePath.`
    // Looked at for actions on all as well, since a target that is given with them is passed on
    // too.
    if (hasControlCharacters(torrentId, filePath)) return 'Invalid control characters in torrent target.'
    return { action, ...withoutEmptyTexts(target) }
  },
)

/**
 * The length is taken after trimming: 160 characters with a blank on either side still pass.
 */
export const validateSwarmSearchPayload = payloadCheck(
  Schema.Struct({ query: Schema.Trim, offline: flag, syncIndex: flag }),
  'Invalid localModelSwarmSearch payload.',
  (search) =>
    search.query.length > 160 || hasControlCharacters(search.query)
      ? 'Search query must be <= 160 printable characters.'
      : search,
)

/**
 * Either half has 1 to 96 characters and begins with a letter or a digit, so `../etc` is refused
 * for its leading dot.
 */
export const validateSwarmRepoInfoPayload = payloadCheck(
  Schema.Struct({ repoId: Schema.Trim }),
  'Invalid localModelSwarmRepoInfo payload.',
  (repo) => (isRepoId(repo.repoId) ? repo : 'Expected repoId in ORG/MODEL format.'),
)

export const validateSwarmAddTransferPayload = payloadCheck(
  Schema.Struct({
    magnet: text,
    torrentPath: text,
    webseedUrl: text,
    repoId: text,
    pathInRepo: text,
    sha256: text,
    displayName: text,
    expectedBytes: number,
  }),
  'Invalid localModelSwarmAddTransfer payload.',
  ({ expectedBytes = 0, ...given }) => {
    // An absent digest becomes `''` and is left out together with the other empty texts. One that
    // is given is lowercased here, before the pattern below that knows only small letters.
    const transfer = withoutEmptyTexts({ ...given, sha256: given.sha256?.toLowerCase() ?? '' })
    const { magnet, torrentPath, webseedUrl, repoId, pathInRepo, sha256, displayName } = transfer
    // One source is enough, and several may come together. `pathInRepo`, `sha256` and
    // `displayName` only describe a transfer and don't count as one.
    if (!magnet && !torrentPath && !repoId && !webseedUrl) {
      return 'Provide a magnet:? URI, .torrent file, Driftmark repoId, or HTTPS WebSeed URL.'
    }
    if (magnet && !/^magnet:\?/i.test(magnet)) return 'Magnet URI must start with magnet:?.'
    if (webseedUrl && !isSafeWebSeed(webseedUrl)) {
      return 'WebSeed fallback URL must use https:// (or loopback http://).'
    }
    if (sha256 && !/^[0-9a-f]{64}$/.test(sha256)) return 'SHA-256 must be 64 hex characters.'
    if (hasControlCharacters(magnet, torrentPath, webseedUrl, repoId, pathInRepo, displayName)) {
      return 'Transfer fields contain invalid control characters.'
    }
    // 12.9 becomes 12. Whatever ends at 0 or below, such as 0.5 or an absent size, leaves the
    // field out, so a size that is present is at least 1.
    const bytes = Math.trunc(expectedBytes)
    return bytes > 0 ? { ...transfer, expectedBytes: bytes } : transfer
  },
)

function isSafeWebSeed(address: string): boolean {
  const url = URL.parse(address)
  return url?.protocol === 'https:' || (url?.protocol === 'http:' && isLoopbackHost(url.hostname))
}

/**
 * `dryRun` is true unless the page says otherwise, so publishing in earnest takes an explicit
 * `false`.
 */
export const validateSwarmSubmitPayload = payloadCheck(
  Schema.Struct({
    repoId: Schema.Trim,
    filePaths: Schema.Array(Schema.Trim),
    quant: text,
    revision: text,
    license: text,
    direct: flag,
    dryRun: flag,
  }),
  'Invalid localModelSwarmSubmit payload.',
  ({ repoId, filePaths, dryRun = true, ...details }) => {
    if (!isRepoId(repoId)) return 'Repository must be in ORG/MODEL format (e.g. Qwen/Qwen3-8B-GGUF).'
    // Blank paths and those with control characters are dropped without a word, and the limit of
    // 16 applies to what is left.
    const files = filePaths.filter((path) => path && !hasControlCharacters(path))
    if (files.length < 1 || files.length > 16) return 'Select 1 to 16 local model weight files to publish.'
    if (hasControlCharacters(details.quant, details.revision, details.license)) {
      return 'Invalid control characters in publish parameters.'
    }
    return { repoId, filePaths: files, dryRun, ...withoutEmptyTexts(details) }
  },
)

// Using the computer

const ComputerUseProposal = Schema.Struct({
  sessionId: Schema.Trim,
  action: Schema.Literals(['click', 'double_click', 'move', 'drag', 'scroll', 'key', 'type']),
  targetPid: Schema.Finite,
  x: number,
  y: number,
  text: Schema.optional(Schema.String),
})
/** What an agent wants to do on the screen. */
export interface ComputerUseProposal extends Schema.Schema.Type<typeof ComputerUseProposal> {}

const ComputerUseSnapshot = Schema.Struct({
  secureEventInputEnabled: Schema.Boolean,
  focusedElementRole: Schema.optional(Schema.NullOr(Schema.String)),
  secureInputPid: Schema.optional(Schema.NullOr(Schema.Finite)),
  lastHumanHidAgeMs: Schema.Finite,
  windowsFrontToBack: Schema.Array(
    Schema.Struct({
      windowId: Schema.Finite,
      ownerPid: Schema.Finite,
      ownerName: Schema.String,
      zOrder: Schema.Finite,
      bounds: Schema.Struct({ x: Schema.Finite, y: Schema.Finite, width: Schema.Finite, height: Schema.Finite }),
      onActiveSpace: Schema.Boolean,
    }),
  ),
})
/** How the screen looked at that moment. */
export interface ComputerUseSnapshot extends Schema.Schema.Type<typeof ComputerUseSnapshot> {}

/**
 * The shape lets any finite number through; this narrows it to whole ones from 1 up.
 */
const isPid = (number: number) => Number.isInteger(number) && number > 0

/**
 * Without a fixed sentence the decoder's own message reaches the page, which tells which part of
 * this deep shape was wrong.
 */
export const validateComputerUseEvaluatePayload = payloadCheck(
  Schema.Struct({
    proposal: ComputerUseProposal,
    snapshot: ComputerUseSnapshot,
    grantedPids: Schema.optional(Schema.Array(Schema.Finite)),
    sessionHaloActive: flag,
  }),
  undefined,
  ({ proposal, snapshot, grantedPids = [], sessionHaloActive = false }) => {
    if (!proposal.sessionId) return 'proposal.sessionId must be a non-empty string.'
    if (!isPid(proposal.targetPid)) return 'proposal.targetPid must be a positive integer.'
    // A bad target refuses the whole payload, but a bad grant is merely ignored: `[3, 3, -1, 2.5]`
    // grants 3 alone.
    return { proposal, snapshot, grantedPids: new Set(grantedPids.filter(isPid)), sessionHaloActive }
  },
)
