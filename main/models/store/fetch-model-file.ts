/*
 * Brings one file of a model into its part file by one of two ways. The helper goes first when
 * there is one, and the direct web download takes over when the helper fails for a reason other
 * than a stop or a refused header. Both get the same request, so token, signal, progress callback
 * and part path don't depend on the way taken.
 */
import { rm } from 'node:fs/promises'
import { messageOf } from '#shared/text/message-of.ts'
import { logNonFatalError } from '#shared/text/non-fatal.ts'
import {
  type GateTarget,
  type HelperFetch,
  isRefusedByHeader,
  runSwarmFetch,
  withoutGateWords,
} from '../swarm/fetch-by-helper.ts'
import type { SwarmHelper } from '../swarm/helper-process.ts'
import { downloadRangeToPartFile, type Patience } from './download-from-web.ts'
import { ModelDownloadError, ModelVerificationError } from './errors.ts'
import type { FileFetch } from './file-fetch.ts'
import { type HuggingFaceTokens, isHuggingFaceUrl } from './hugging-face-tokens.ts'
import type { StoredModel } from './stored-model.ts'

export interface FetchSettings extends Patience {
  readonly tokens: HuggingFaceTokens
  /** Null: files come from their web address alone. */
  readonly helper: SwarmHelper | null
  /** The web address goes before other people's computers. */
  readonly getHfFirst: () => boolean
  readonly getLimit: HelperFetch['getLimit']
}

export interface ModelFileFetch extends Pick<FileFetch, 'signal' | 'onProgress'> {
  readonly model: StoredModel
  /** Which of its files. */
  readonly index: number
}

/** Brings one file of a model whole into its part file, by the helper if there is one. Its digest is still to be checked. */
export async function fetchModelFileToPart(wanted: ModelFileFetch, settings: FetchSettings): Promise<void> {
  const { index, model, onProgress, signal } = wanted
  const { getHfFirst, getLimit, helper, tokens } = settings
  const { id: variantId, name, variant } = model
  const file = model.files[index]!
  const { downloadURL: url, partPath } = file
  const token = isHuggingFaceUrl(url) ? tokens.token : null
  // Token is also null when the address is on another host, so such a variant fails here before a
  // request is made.
  if (variant?.requiresHFToken && token === null) {
    const message = `${name} requires a Hugging Face token. Configure a token before downloading.`
    throw new ModelDownloadError({ variantId, url, message })
  }
  const request: FileFetch = { variantId, file, token, signal, onProgress, lastByte: variant?.httpRangeEnd ?? null }
  if (helper) {
    try {
      return await runSwarmFetch(helper, { ...request, gate: gateOf(model, index), hfFirst: getHfFirst(), getLimit })
    } catch (error) {
      // A pause or cancel must end here, or it would pass for a helper failure and start the web
      // download.
      signal.throwIfAborted()
      const message = messageOf(error)
      if (isRefusedByHeader(message)) {
        // Bytes refused by their header are no use to a later attempt, so the part file and its
        // state go before the error is thrown.
        await Promise.all([partPath, `${partPath}.state.json`].map((left) => rm(left, { force: true })))
        throw new ModelVerificationError({ variantId, filePath: partPath, message: withoutGateWords(message) })
      }
      logNonFatalError('sidecars/storeIo', error, 'swarm-fetch')
    }
  }
  await downloadRangeToPartFile(request, settings)
}

function gateOf({ family, files, id, variant }: StoredModel, index: number): GateTarget {
  if (!variant) {
    if (/\.safetensors$/i.test(files[index]!.fileName)) return 'safetensors'
    return id.includes('mmproj') ? 'mmproj' : 'raw'
  }
  // Later parts get no model check: of two Qwen4 parts, index 0 gives 'qwen4' and index 1 gives
  // 'raw'.
  if (index > 0) return 'raw'
  return variant.overlayKind ?? (family === 'qwen4-35b-a3b' ? 'qwen4' : 'zuzurav2')
}
