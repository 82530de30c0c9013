/** What a file has to be, so that nobody fetches many gigabytes of something else. */
const TARGETS = ['zuzurav2', 'qwen4', 'lora', 'maple', 'safetensors', 'mmproj', 'gguf', 'raw'] as const
export type GateTarget = (typeof TARGETS)[number]

export function readGateTarget(text: string): GateTarget {
  const target = TARGETS.find((known) => known === text)
  if (!target) throw new Error(`--gate knows ${TARGETS.join(', ')}, not "${text}".`)
  return target
}

/** The file's beginning, as far as it is looked at. */
export const HEAD_BYTES = 131_072

/** What the name promises. */
export function gateOf(fileName: string): GateTarget {
  if (/\.gguf$/i.test(fileName)) return 'gguf'
  return /\.safetensors$/i.test(fileName) ? 'safetensors' : 'raw'
}

/**
 * Why a file with this beginning can't be what it should, or nothing. Only what speaks clearly against it counts: whoever
 * asked for the file looks at all of its header later.
 */
export function refusalOf(head: Buffer, target: GateTarget): string | undefined {
  if (target === 'raw') return
  if (target === 'safetensors' || target === 'maple') return isSafetensors(head) ? undefined : 'no safetensors file'
  if (target === 'lora' && isSafetensors(head)) return
  if (head.toString('latin1', 0, 4) !== 'GGUF') return 'no GGUF file'
  const architecture = textEntry(head, 'general.architecture')
  const type = textEntry(head, 'general.type')
  const wanted = ARCHITECTURES[target]
  if (wanted && architecture && architecture !== wanted) return `a model of the kind "${architecture}", not "${wanted}"`
  if (target === 'lora' && type && type !== 'adapter') return `a ${type}, not an adapter`
  if (target === 'mmproj' && architecture && architecture !== 'clip' && type !== 'mmproj') return 'no vision projector'
}

const ARCHITECTURES: Partial<Record<GateTarget, string>> = { zuzurav2: 'zuzurav2_loop', qwen4: 'qwen4exp' }

const MOST_SAFETENSORS_HEADER = 64n * 1_048_576n

function isSafetensors(head: Buffer): boolean {
  if (head.length < 9 || head[8] !== '{'.charCodeAt(0)) return false
  const length = head.readBigUInt64LE()
  return length >= 2n && length <= MOST_SAFETENSORS_HEADER
}

const TEXT_TYPE = 8
const MOST_TEXT = 256

/** A text among the first entries of a GGUF file. The general ones come first. */
function textEntry(head: Buffer, key: string): string | undefined {
  const at = head.indexOf(key) + key.length
  if (at < key.length || at + 12 > head.length || head.readUInt32LE(at) !== TEXT_TYPE) return
  const length = Number(head.readBigUInt64LE(at + 4))
  return length <= MOST_TEXT ? head.toString('utf8', at + 12, at + 12 + length) : undefined
}
