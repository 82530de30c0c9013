/*
 * Turns the failure message of a server start into advice. The log is split off and `findCause`
 * picks its most telling line. Exact GPU memory figures are looked for first, then the first
 * fitting entry of `rules` words the advice. If none fits, the cause is given, or the whole
 * message when there was no log.
 */
import { MODEL_SERVER_MISSING, modelFaults } from '#shared/contracts/local-model.ts'

/** What a person can do about a start that failed, as far as the server's last words tell. */
export function diagnoseQwen4StartupFailure(message: string): string {
  const text = message.trim()
  if (!text) return 'Agent Tavik local runtime failed to start.'
  // Without the heading `log` is undefined, and the whole message is searched for the cause.
  const [, log] = text.split(/^Last log lines:\r?\n/m)
  const cause = findCause(log ?? text)

  // "need >= 24576 MB, free 16384 MB" gives 24,576 and 16,384. This has to precede the rules, as
  // the same log may also hold `CUDA_ERROR_OUT_OF_MEMORY`, whose advice has no figures.
  const memory = /insufficient\s+GPU\s+VRAM:.*?need\s*>?=?\s*(\d+)\s*MB.*?,.*?free\s*(\d+)\s*MB/is.exec(text)
  if (memory) {
    const [need, free] = memory.slice(1).map((megabytes) => Number(megabytes).toLocaleString('en'))
    return `Not enough free GPU VRAM to load Agent Tavik weights (${free} MB free, need at least ${need} MB). ${freeMemory}`
  }
  // The first match wins, so the order of `rules` matters. An empty cause is replaced by the whole
  // text.
  const rule = rules.find(({ of, signs }) => signs.test(of === 'cause' ? cause || text : text))
  if (rule) return rule.say(cause, text)
  return log !== undefined && cause ? `Agent Tavik local runtime failed to start: ${cause}` : text
}

const freeMemory = 'Close other GPU workloads and retry, or use Cloud / a remote GPU.'

interface Rule {
  /** Where the signs are looked for. */
  readonly of: 'text' | 'cause'
  /**
   * Without the `g` flag, since `test` would then remember its position between calls.
   */
  readonly signs: RegExp
  readonly say: (cause: string, text: string) => string
}

const rules: readonly Rule[] = [
  {
    of: 'cause',
    signs: /missing packages/,
    say: () => MODEL_SERVER_MISSING,
  },
  {
    // Nobody else kills a server that is loading: a start that is cancelled doesn't come here.
    of: 'text',
    signs: /signal=SIGKILL/,
    // The signal stands before the log, where `findCause` doesn't look, so this rule has to search
    // the text.
    say: () =>
      `${modelFaults.tooLarge}: the system has ended its server. Close other programs and retry, or use a smaller model.`,
  },
  {
    of: 'cause',
    signs: /insufficient memory/i,
    say: (cause) => `${modelFaults.tooLarge}: import a smaller one\n${cause}`,
  },
  {
    of: 'text',
    signs: /CUDA_ERROR_OUT_OF_MEMORY|out of memory|cuMemAlloc.*failed|MTLBuffer.*failed/i,
    // The cause can be empty, for instance if the log held nothing but status lines; then the
    // brackets go too.
    say: (cause) => `GPU ran out of memory while loading Agent Tavik weights${cause && ` (${cause})`}. ${freeMemory}`,
  },
  {
    of: 'cause',
    signs: /not within the file bounds/i,
    say: (cause) => `${modelFaults.incomplete}: copy or download it again.\n${cause}`,
  },
  {
    of: 'cause',
    signs: /unknown model architecture/i,
    say: (cause) => `${modelFaults.unknown}: import another.\n${cause}`,
  },
  {
    of: 'cause',
    signs: /missing or bad shape|not a valid GGUF|bad magic|failed to open.*\.gguf|No such file/i,
    say: (cause, text) =>
      `${modelFaults.unreadable} (${cause || text}). Re-verify or re-download the weights in Local Models.`,
  },
  {
    of: 'text',
    signs: /no CUDA-capable device|CUDA driver version|libcuda|cuInit failed|Metal device not found|unsupported GPU/i,
    say: (cause, text) =>
      `GPU driver failed to initialize for Agent Tavik (${cause || text}). Check your GPU driver or use Cloud / a remote GPU.`,
  },
  {
    of: 'text',
    signs: /EADDRINUSE|Address already in use|failed to bind/i,
    say: (cause) =>
      `Local Agent Tavik server could not bind port (${cause || 'port already in use'}). Retry to allocate a fresh port.`,
  },
]

const sayingWhy = /failed|error|insufficient|missing|cannot|denied|invalid|oom/i
/**
 * Dropped before the search, because a status line can itself contain a word such as "error".
 */
const sayingNothing = /^\[quorlix-qwen4-status\]|^\[quorlix-qwen4-(cuda|metal)\]\s+loaded/i

/** The line that tells why, without the program's name and what every failure begins with. */
function findCause(log: string): string {
  const lines = log
    .split('\n')
    .map((line) => line.trim())
    .filter((line) => line && !sayingNothing.test(line))
  // The first telling line is taken, not the last. Without one it is the last line left, and an
  // empty text if there is none.
  const line = lines.find((line) => sayingWhy.test(line)) ?? lines.at(-1) ?? ''
  // Taking off "failed to open session:" also keeps it from matching `failed to open.*\.gguf` in
  // the rules, which would call any failure that names a model file an unreadable file.
  return line.replace(/^quorlix-qwen4-serve:\s*/i, '').replace(/^failed to open session:\s*/i, '')
}
