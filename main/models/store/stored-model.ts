import path from 'node:path'
import type { LocalModelFamily } from '#shared/contracts/local-model.ts'
import { findModelVariant, modelCatalog, modelFamilyOf, resolveOverlayBaseVariant } from '../catalogue/catalogue.ts'
import { modelCompanions } from '../catalogue/companions.ts'
import type { ModelCompanion, ModelFile, ModelVariant } from '../catalogue/model-variant.ts'
import { ModelManifestError } from './errors.ts'

/** A variant or a companion with its places in the models folder. Both come, are checked and go alike. */
export interface StoredModel {
  readonly id: string
  readonly name: string
  readonly family: LocalModelFamily
  /** What the catalogue says of a variant; absent for a companion. */
  readonly variant?: ModelVariant
  readonly folder: string
  /** Several for a model in parts. */
  readonly files: readonly StoredFile[]
  readonly manifestPath: string
  readonly expectedBytes: number
  readonly diskHeadroomBytes: number
  /** It lies in a folder where people and other programs put files, too. */
  readonly isShared: boolean
}

export interface StoredFile extends ModelFile {
  readonly path: string
  /** What has come of it so far. */
  readonly partPath: string
}

export interface Catalogue {
  readonly variants: readonly ModelVariant[]
  readonly companions: readonly ModelCompanion[]
}

const published: Catalogue = { variants: modelCatalog, companions: modelCompanions }

/** Where everything in the catalogue lies, or would lie, below one folder. */
export class ModelPlaces {
  readonly rootDir: string
  readonly #catalogue: Catalogue
  /** Pages want to know of all of them several times a second. */
  readonly #known = new Map<string, StoredModel>()

  constructor(rootDir: string, catalogue = published) {
    this.rootDir = rootDir
    this.#catalogue = catalogue
  }

  get all(): readonly StoredModel[] {
    const { companions, variants } = this.#catalogue
    return [...variants.map(({ id }) => this.variant(id)), ...companions.map(({ id }) => this.companion(id))]
  }

  getVariant(id: string): ModelVariant {
    const variant = findModelVariant(id, this.#catalogue.variants)
    if (variant) return variant
    throw new ModelManifestError({ variantId: id, message: `Unknown Quorlix model variant: "${id}"` })
  }

  variant(id: string): StoredModel {
    return this.#once(`variant ${id}`, () => this.#placeVariant(this.getVariant(id)))
  }

  #once(key: string, place: () => StoredModel): StoredModel {
    const model = this.#known.get(key) ?? place()
    this.#known.set(key, model)
    return model
  }

  #placeVariant(variant: ModelVariant): StoredModel {
    const { id, installDirName, name, shards } = variant
    const folder = path.join(this.rootDir, installDirName ?? id)
    return {
      id,
      name,
      variant,
      folder,
      family: modelFamilyOf(variant),
      files: placed(folder, shards ?? [variant]),
      manifestPath: path.join(folder, installDirName ? `${id}.manifest.json` : 'manifest.json'),
      expectedBytes: variant.expectedBytes,
      diskHeadroomBytes: variant.diskHeadroomBytes,
      isShared: !variant.isCustom && (installDirName !== undefined || modelFamilyOf(variant) === 'qwen4-35b-a3b'),
    }
  }

  /** It lies beside the model that it belongs to. */
  companion(id: string): StoredModel {
    return this.#once(`companion ${id}`, () => {
      const companion = this.#catalogue.companions.find((known) => known.id === id)
      if (companion) return this.#placeCompanion(companion)
      throw new ModelManifestError({ variantId: id, message: `Unknown Quorlix companion file: "${id}"` })
    })
  }

  #placeCompanion(companion: ModelCompanion): StoredModel {
    const { baseVariantId, id, installDirName, name } = companion
    const folder = path.join(this.rootDir, installDirName ?? baseVariantId)
    return {
      id,
      name,
      folder,
      family: modelFamilyOf(companion),
      files: placed(folder, [companion]),
      manifestPath: path.join(folder, `${id}.manifest.json`),
      expectedBytes: companion.expectedBytes,
      diskHeadroomBytes: companion.diskHeadroomBytes,
      isShared: installDirName !== undefined,
    }
  }

  /** What an overlay lies on; null for everything else. */
  baseOf({ variant }: StoredModel): StoredModel | null {
    if (!variant || variant.baseVariantId === null) return null
    return this.variant(resolveOverlayBaseVariant(variant, this.#catalogue.variants).id)
  }
}

const placed = (folder: string, files: readonly ModelFile[]): readonly StoredFile[] =>
  files.map(({ fileName, downloadURL, expectedBytes, sha256, swarm }) => ({
    fileName,
    downloadURL,
    expectedBytes,
    sha256,
    swarm,
    path: path.join(folder, fileName),
    partPath: path.join(folder, `${fileName}.part`),
  }))
