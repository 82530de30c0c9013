import type { LocalModelFamily } from '#shared/contracts/local-model.ts'

/** A file that can be had. */
export interface ModelFile {
  readonly fileName: string
  readonly downloadURL: string
  readonly expectedBytes: number
  /** In hexadecimal digits. Empty when none is known: then every file that arrives is taken, and its digest is noted. */
  readonly sha256: string
  readonly swarm?: SwarmFileIds
}

/** What the file is called among those who share it. */
export interface SwarmFileIds {
  /** The root of its BitTorrent v2 merkle tree. */
  readonly piecesRoot: string
  /** Of the torrent that holds this file alone. */
  readonly infohashV2: string
  /** Of a torrent that may hold its whole repository. */
  readonly repoInfohashV1: string
  /** The file's place there, unless it goes by its own name. */
  readonly pathInRepoTorrent?: string
}

/**
 * One way to have a model on this computer: the model in a certain quantization, something that lies over it, or a place
 * for a file of the person's own. A variant in several `shards` has the name and address of the first one, and the size
 * of them all.
 */
export interface ModelVariant extends ModelFile {
  /** Settings and folders go by it. */
  readonly id: string
  readonly name: string
  /** What it asks of a computer, in a few words. */
  readonly shortLabel: string
  readonly architecture: string
  readonly quantization: string
  /** Has to stay free on the disk. */
  readonly diskHeadroomBytes: number
  /** Of a Mac. */
  readonly minRamGB: number
  /** Of an NVIDIA card. */
  readonly minVramGB: number
  readonly sourceURL: string
  /** Holds whatever file the person brings. */
  readonly isCustom: boolean
  /** The variant that this one lies over. */
  readonly baseVariantId: string | null
  readonly overlayKind: 'lora' | 'maple' | null
  /** The publisher wants to know who downloads it. */
  readonly requiresHFToken: boolean
  /** The last byte to download, when more is published than is needed. */
  readonly httpRangeEnd: number | null

  readonly modelFamily?: LocalModelFamily
  /** The folder that it shares with its relatives. Without one its folder is named after its id. */
  readonly installDirName?: string
  /** Weights that have to be in the memory of the GPU. */
  readonly gpuResidentBytes?: number
  /** Tables that the server reads from the disk as it needs them. */
  readonly pleMmapBytes?: number
  /** The server packs the weights anew when it first starts, and keeps the result. */
  readonly repackPreset?: boolean
  /** Weights that one token needs. */
  readonly activeStepBytes?: number
  /** How long conversations can be on which computer. */
  readonly kvCacheTierSummary?: string
  readonly shards?: readonly ModelFile[]
}

/** A file that adds an ability to a model. */
export interface ModelCompanion extends ModelFile {
  readonly id: string
  readonly name: string
  readonly baseVariantId: string
  readonly sourceURL: string
  /** The same as `expectedBytes`. */
  readonly bytes: number
  readonly diskHeadroomBytes: number
  readonly description: string
  readonly optional: boolean
  readonly modelFamily?: LocalModelFamily
  readonly installDirName?: string
}
