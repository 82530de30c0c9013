import type { DictationModelId } from '#shared/contracts/status.ts'

/** A model that writes down what people say. */
export interface TranscribeModel {
  readonly id: DictationModelId
  readonly name: string
  readonly shortLabel: string
  readonly paramsLabel: string
  /** Of its maker, where the files come from. */
  readonly repository: string
  /** Its folder among those models. */
  readonly folderName: string
  /** Of the weights, which are nearly all of it. */
  readonly expectedBytes: number
  /** In the order in which they come. */
  readonly files: readonly TranscribeModelFile[]
}

export interface TranscribeModelFile {
  /** In the repository and in the model's folder. */
  readonly path: string
  readonly expectedBytes?: number
  readonly sha256?: string
  /** The model works without it. */
  readonly optional?: boolean
}

const nanoBytes = 912_147_414
const bigBytes = 4_294_823_566

/** The first one is chosen until the person takes another. */
export const transcribeModels: readonly [TranscribeModel, ...TranscribeModel[]] = [
  {
    id: 'cohere-transcribe-2-nano',
    name: 'Cohere Transcribe 2 Nano (450M)',
    shortLabel: 'Default · Fast offline dictation (912 MB BF16 / 485 MB Q8_0)',
    paramsLabel: '450M',
    repository: 'CohereLabs/cohere-transcribe-2.0-nano',
    folderName: 'nano',
    expectedBytes: nanoBytes,
    files: [
      { path: 'config.json', sha256: '257e3681520efc671c34dc065cb04efdb93cb0688ace7654ea2662e5ee506d95' },
      { path: 'processor_config.json', optional: true },
      { path: 'tokenizer.json', sha256: 'e1d0e811976d86979b8d4320d26b52c626b45588b1d9bb39846613bdb054fee5' },
      { path: 'alignment_tokenizer/tokenizer.json', optional: true },
      {
        path: 'model.safetensors',
        expectedBytes: nanoBytes,
        sha256: '4b59b6cec716eb988ac7e2e519293d42c5ddd6c615f58914849508f6d2bedc14',
      },
    ],
  },
  {
    id: 'cohere-transcribe-2-2b',
    name: 'Cohere Transcribe 2 (2B)',
    shortLabel: 'High Accuracy · Noisy audio & accents (4.29 GB BF16 / 2.25 GB Q8_0)',
    paramsLabel: '2B',
    repository: 'CohereLabs/cohere-transcribe-2.0',
    folderName: '2b',
    expectedBytes: bigBytes,
    files: [
      { path: 'config.json' },
      { path: 'processor_config.json', optional: true },
      { path: 'tokenizer.json' },
      { path: 'alignment_tokenizer/tokenizer.json', optional: true },
      { path: 'model.safetensors', expectedBytes: bigBytes },
    ],
  },
]
