/*
 * Turns the first bytes of a GGUF file into one flat record of what its header says, or into an
 * error code with a message. The raw header goes to `inspect`, which reads its metadata through
 * views that differ only in the prefix they put before a name. The architecture has to be read
 * first, because it is the prefix of most other entries. Layer counts are worked out from the
 * figures found before them, and the size of the recurrent state from those counts.
 */
import { basename } from 'node:path'
import { classifyGgufKind, type GgufKind, ggufRefusalReason } from './artifact-kind.ts'
import { analyzeChatTemplate, type ChatTemplateSignals } from './chat-template.ts'
import { GgufError, type GgufErrorCode, type GgufHeader, readGgufHeader } from './header.ts'
import { attentionOf, recurrentStateBytes } from './layers.ts'
import { MetadataView } from './metadata-view.ts'
import { ggufQuantizationLabel } from './quantization-label.ts'

/** What the header of a model file says. What it leaves out is null. */
export interface GgufInspection {
  readonly ggufVersion: 3
  readonly tensorCount: number
  readonly metadataKvCount: number
  readonly headerBytesRead: number
  readonly totalFileBytes: number | null
  readonly kind: GgufKind
  /** Why it can't be used to chat. */
  readonly refusalReason: string | null
  readonly generalName: string | null
  readonly generalType: string | null
  readonly architecture: string | null
  readonly fileType: number | null
  readonly quantizationLabel: string | null
  readonly blockCount: number | null
  readonly embeddingLength: number | null
  readonly headCount: number | null
  /** For all layers, or for each. */
  readonly headCountKv: number | readonly number[] | null
  /**
   * Worked out from the embedding length and the head count when the file doesn't tell it.
   */
  readonly keyLength: number | null
  /**
   * Takes the key length when the file has no figure of its own, so it may be derived twice over.
   */
  readonly valueLength: number | null
  readonly slidingWindow: number | null
  readonly slidingWindowLayerCount: number
  readonly attentionLayerCount: number
  readonly recurrentLayerCount: number
  /** What a conversation keeps besides its attention. */
  readonly ssmStateBytesPerSeq: number
  readonly qsaCompressRatios: readonly number[] | null
  readonly indexerHeadCount: number | null
  readonly indexerKeyLength: number | null
  /** Tables for each layer that can stay on the disk. */
  readonly pleEnabled: boolean
  /** Layers with which the model drafts tokens by itself. */
  readonly nLayerNextn: number
  readonly maxContextLength: number | null
  /** Of a model in several files; the first is 0. */
  readonly splitNo: number | null
  readonly splitCount: number | null
  readonly templateSignals: ChatTemplateSignals
}

/**
 * Callers have to check `ok` before the type lets them reach the inspection or the error.
 */
export type GgufParseResult =
  | { readonly ok: true; readonly inspection: GgufInspection }
  | { readonly ok: false; readonly errorCode: GgufErrorCode | 'io_error'; readonly message: string }

export interface GgufSource {
  readonly path?: string
  readonly totalFileBytes?: number | null
}

/** Reads the header of a file from its first bytes. */
export function parseGgufHeader(bytes: Buffer, { path, totalFileBytes = null }: GgufSource = {}): GgufParseResult {
  // The name is for messages only; the whole path goes on to `inspect`, which looks for split
  // numbers in it.
  const name = path ? basename(path) : 'buffer'
  try {
    return { ok: true, inspection: inspect(readGgufHeader(bytes, name), path ?? '', totalFileBytes) }
  } catch (error) {
    // The reader's own code is kept, since callers act on it: the URL probe asks for more bytes on
    // `truncated_header`.
    if (error instanceof GgufError) return { ok: false, errorCode: error.code, message: error.message }
    // Anything else thrown while reading or inspecting counts as a corrupt header, so that bad
    // bytes give a result and not an exception.
    const message = `Failed to parse GGUF header in ${name}: ${(error as Error).message}`
    return { ok: false, errorCode: 'corrupt_header', message }
  }
}

function inspect(header: GgufHeader, path: string, totalFileBytes: number | null): GgufInspection {
  const { metadata } = header
  const file = new MetadataView(metadata, '')
  const architecture = file.text('general.architecture')
  // Without an architecture there is no prefix, and the view answers each question with null, an
  // empty list or false.
  const model = new MetadataView(metadata, architecture === null ? null : `${architecture}.`)
  // A vision projector keeps the same figures under another name.
  const vision = new MetadataView(metadata, architecture === 'clip' ? 'clip.vision.' : null)

  const generalType = file.text('general.type')
  const kind = classifyGgufKind(metadata, architecture, generalType)
  const fileType = file.number('general.file_type')
  const blockCount = model.number('block_count') ?? vision.number('block_count')
  const embeddingLength = model.number('embedding_length') ?? vision.number('embedding_length')
  // Some models list heads layer by layer. The largest entry is taken, so the length per head
  // below is the smallest of any layer.
  const headCount = model.largest('attention.head_count') ?? vision.largest('attention.head_count')
  // The list is tried first and kept whole, because `attentionOf` finds layers without attention
  // by their zeros.
  const headCountKv = model.numbers('attention.head_count_kv') ?? model.number('attention.head_count_kv')
  // With an embedding of 4096 and 32 heads this gives 128. A head count of 0 gives null, as a
  // division by it would yield Infinity.
  const perHead = embeddingLength !== null && headCount ? Math.floor(embeddingLength / headCount) : null
  const keyLength = model.number('attention.key_length') ?? perHead
  const attention = attentionOf(model, { kind, blockCount, headCountKv })
  const split = parseSplitFileName(path)

  // `LORA` stands in only where there is no usable file type; an unlisted number already gets a
  // label such as `FTYPE_99`. One of the three signs is enough for `pleEnabled`. Split figures in
  // the metadata win over those in the file name, each on its own.
  return {
    ggufVersion: 3,
    tensorCount: header.tensorCount,
    metadataKvCount: header.entryCount,
    headerBytesRead: header.bytes,
    totalFileBytes,
    kind,
    refusalReason: ggufRefusalReason(kind, architecture),
    generalName: file.text('general.name'),
    generalType,
    architecture,
    fileType,
    quantizationLabel: ggufQuantizationLabel(fileType) ?? (kind === 'lora_adapter' ? 'LORA' : null),
    blockCount,
    embeddingLength,
    headCount,
    headCountKv,
    keyLength,
    valueLength: model.number('attention.value_length') ?? keyLength,
    ...attention,
    ssmStateBytesPerSeq: recurrentStateBytes(model, attention.recurrentLayerCount),
    qsaCompressRatios: model.numbers('attention.compress_ratios'),
    indexerHeadCount: model.number('attention.indexer.head_count'),
    indexerKeyLength: model.number('attention.indexer.key_length'),
    pleEnabled:
      (model.numbers('ple.layers')?.length ?? 0) > 0 ||
      (model.number('embedding_length_per_layer_input') ?? 0) > 0 ||
      model.hasBelow('ple.'),
    nLayerNextn: model.number('nextn_predict_layers') ?? model.number('n_layer_nextn') ?? 0,
    maxContextLength: model.number('context_length'),
    splitNo: file.number('split.no') ?? split.splitNo,
    splitCount: file.number('split.count') ?? split.splitCount,
    templateSignals: analyzeChatTemplate(file.text('tokenizer.chat_template')),
  }
}

/** A model in several files says so in their names, such as `model-00002-of-00003.gguf`. */
export function parseSplitFileName(path: string): { splitNo: number | null; splitCount: number | null } {
  // The name `model-00002-of-00003.gguf` gives part 2 and count 3, hence `splitNo` 1, as names
  // count from 1 and the metadata from 0. A name that doesn't match leaves both at 0, which ends
  // in nulls.
  const [, part = 0, count = 0] = (/-(\d{5})-of-(\d{5})\.gguf$/i.exec(basename(path)) ?? []).map(Number)
  return part >= 1 && count >= 1 ? { splitNo: part - 1, splitCount: count } : { splitNo: null, splitCount: null }
}
