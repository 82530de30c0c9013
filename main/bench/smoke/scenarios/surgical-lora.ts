/*
 * Carries a LoRA adapter through the swarm helper into a temporary folder, publishes a signed
 * scorecard for it, loads it into the local model and asks one question. What the transfer yields
 * becomes the spec that is handed to the model, and the page is then searched for the scorecard
 * before the turn starts. An error in any of these steps becomes a report of the same shape, with
 * the error in it. Cleanup follows in either case: the server stops, the adapter is unset, and the
 * folder is deleted.
 */
import { mkdtemp, readFile, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { type JsonRecord, numberOf, parseRecord, recordOf, textOf } from '#shared/json/fields.ts'
import { QWEN4_LOCAL_MODEL_OPTION_ID } from '#shared/models/model-ids.ts'
import { messageOf } from '#shared/text/message-of.ts'
import { sha256File } from '../../../base/files/file-hash.ts'
import { isFilledFile } from '../../../local-servers/filled-file.ts'
import { buildAdapterBep52Magnet } from '../../../models/surgery/adapter-locators.ts'
import { locateSwarmBinary } from '../../../models/swarm/locate-helper.ts'
import { carryFile } from '../adapter/carry-file.ts'
import { type RelativeDeltas, readLoraModules } from '../adapter/lora-modules.ts'
import { publishAdapter } from '../adapter/signed-scorecard.ts'
import { chooseModel, say } from '../provider-turns.ts'
import { Screenshots } from '../screenshots.ts'
import type { SmokeHost } from '../smoke-host.ts'
import { patienceMs, type SmokePage } from '../smoke-page.ts'
import { hasBannedCryptoTerms } from '../wallet-words.ts'

/** The adapter, its folder and its file have one name. */
const adapterName = 'quorlix-surgical-lora'
/**
 * Stand in for each figure that the adapter's config doesn't give. They are fractions: the mean is
 * about 0.85 percent, the maximum about 2.5 percent.
 */
const usualDeltas: RelativeDeltas = { mean: 0.008513058976733061, max: 0.02520704477203857 }
/**
 * Bounds both the loading of the adapter and the wait for the reply, each by itself.
 */
const longestTurnMs = 120_000
const question =
  'In two concise sentences, explain how attention-only bounded-IPO LoRA adapters preserve base MoE knowledge while customizing model behavior.'

interface Options {
  /** In place of the adapter that lies with the model. */
  readonly sourcePath?: string
  readonly screenshotDir?: string
}

/** An adapter comes from another computer, is let in with the marks of an evaluator, and the model answers with it. */
export async function runSurgicalLoraSmoke(host: SmokeHost, page: SmokePage, { screenshotDir, sourcePath }: Options) {
  const screenshots = new Screenshots(page, screenshotDir)
  // A new folder for each run, so the file that gets loaded can't be left over from an earlier
  // one.
  const folder = await mkdtemp(path.join(tmpdir(), 'vx-surgical-lora-'))
  // The config with the deltas is read from here even when sourcePath points to an adapter
  // elsewhere.
  const installed = path.join(host.localServers.places.homeDir, '.vantrel/models/qwen4-35b-a3b', adapterName)
  const sourceLoraPath = sourcePath ?? path.join(installed, `${adapterName}.gguf`)
  const downloadedLoraPath = path.join(folder, `${adapterName}.gguf`)
  // Built outside the try block so that the failure report can name both paths too.
  const paths = { sourceLoraPath, downloadedLoraPath }
  try {
    const arrived = await fetchAdapter(host, paths, await readDeltas(path.join(installed, 'adapter_config.json')))
    await chooseModel(page, QWEN4_LOCAL_MODEL_OPTION_ID)
    const used = await useAdapter(host, page, arrived.spec)
    const scorecardUi = await lookAtScorecard(page)
    await screenshots.take('01-surgical-lora-scorecard-ready.png')
    const begin = Date.now()
    const turn = await say(page, question, longestTurnMs, { late: 'timed_out_waiting_for_streamed_reply' })
    const elapsedMs = Date.now() - begin
    // Looked at a second time because the reply has added text to the page since the scorecard was
    // checked.
    const bannedCryptoTermsAfterTurn = hasBannedCryptoTerms(await page.visibleText())
    await screenshots.take('02-surgical-lora-live-streamed-reply.png')
    // Without telemetry all four are undefined and are reported as null. The prefill time fills
    // two fields of the report, ttftMs and prefillMs.
    const { completionTokens, decodeMs, decodeTokPerSec, prefillMs } = host.engine.getLocalTelemetry() ?? {}
    // The hash must have 64 characters, the length of a SHA-256 in hex. Both the answer to the
    // load request and the server's own properties must name the downloaded copy; the source path
    // would fail. A missing reply counts as length 0, and 21 characters are the least that passes.
    // The verdict and the timings are reported without being judged.
    return {
      ok:
        arrived.bep52Swarm.btmh.length === 64 &&
        arrived.bep52Swarm.piecesRootMatchedHelper &&
        [used.ipcSetLoraResult.activeLoraPath, used.sidecarProps.activeLora].every(
          (file) => file === downloadedLoraPath,
        ) &&
        scorecardUi.composerBannerVisible &&
        scorecardUi.chatInfoSectionVisible &&
        !scorecardUi.bannedCryptoTermsPresent &&
        (turn.reply?.length ?? 0) > 20 &&
        !bannedCryptoTermsAfterTurn,
      ...paths,
      ...arrived.facts,
      bep52Swarm: arrived.bep52Swarm,
      ...used,
      scorecardUi,
      liveStreamTurn: {
        prompt: question,
        reply: turn.reply,
        metricsText: turn.metrics,
        ttftMs: prefillMs ?? null,
        prefillMs: prefillMs ?? null,
        decodeMs: decodeMs ?? null,
        decodeTokPerSec: decodeTokPerSec ?? null,
        completionTokens: completionTokens ?? null,
        elapsedMs,
        bannedCryptoTermsAfterTurn,
        error: turn.err,
      },
      screenshots: screenshots.files,
    }
  } catch (error) {
    return { ...paths, ...failure(messageOf(error)), screenshots: screenshots.files }
  } finally {
    // Comes first so that the server has let go of the adapter file before its folder is removed.
    // The retries below help where a file is still busy for a moment.
    await host.localServers.qwen4.stop()
    await page.invoke('localModelSetSurgicalLora', { spec: null }) // the next start would look for a file that is gone
    await rm(folder, { recursive: true, force: true, maxRetries: 5 })
  }
}

/** As the adapter's maker has measured them, if they say so. */
async function readDeltas(file: string): Promise<RelativeDeltas> {
  // A config that can't be read is no error here. Each figure falls back by itself: a config with
  // only mean_rel_delta 0.01 gives a mean of 0.01 and the usual maximum of about 0.0252.
  const meta = recordOf(parseRecord(await readFile(file, 'utf8').catch(() => ''))?.[`${adapterName}_meta`])
  return {
    mean: numberOf(meta?.mean_rel_delta) ?? usualDeltas.mean,
    max: numberOf(meta?.max_rel_delta) ?? usualDeltas.max,
  }
}

async function fetchAdapter(
  { localServers: { places, qwen4 } }: SmokeHost,
  { downloadedLoraPath, sourceLoraPath }: { sourceLoraPath: string; downloadedLoraPath: string },
  deltas: RelativeDeltas,
) {
  // The cheap conditions are checked before the hashing, which has to read two whole model files.
  // Each one that isn't met throws its own message, and that ends up in the failure report.
  const { installed, modelPath } = qwen4.resolvePaths()
  if (!installed || !modelPath)
    throw new Error('Qwen4-35B-A3B base GGUF or quorlix-qwen4-serve binary is not installed.')
  const helper = locateSwarmBinary(places)
  if (!helper) throw new Error('vantrel-swarm binary not found for BEP 52 transfer.')
  if (!isFilledFile(sourceLoraPath)) throw new Error(`Surgical LoRA GGUF file not found at ${sourceLoraPath}`)
  // Both files are hashed side by side, and the results come back in the order of the list: base
  // model first, adapter second.
  const [baseModelSha256, sha256] = await Promise.all([modelPath, sourceLoraPath].map(sha256File))
  if (!baseModelSha256 || !sha256) throw new Error('Failed computing SHA-256 of base Qwen4 GGUF or surgical LoRA GGUF.')

  const shared = await carryFile(helper, { from: sourceLoraPath, to: downloadedLoraPath, sha256 })
  // From here on the downloaded copy is used, not the source, so the digest, size and modules in
  // the manifest describe the very file that the model will load.
  const bytes = await readFile(downloadedLoraPath)
  const {
    adapterSha256,
    bep52PiecesRoot,
    byteLength: adapterBytes,
  } = buildAdapterBep52Magnet(downloadedLoraPath, bytes)
  // Ties the adapter to its base model by both hashes. The event ids only go into the report,
  // while the manifest travels on in the spec.
  const { evalEventId, manifest, releaseEventId } = publishAdapter({
    name: adapterName,
    baseModelSha256,
    adapterSha256,
    adapterBytes,
    shared,
    modules: readLoraModules(bytes, path.basename(downloadedLoraPath), deltas),
  })
  // The pieces root worked out from the downloaded bytes is compared with the one the helper gave.
  // A difference doesn't throw; it shows as piecesRootMatchedHelper false and makes the whole run
  // not ok.
  return {
    spec: { adapterPath: downloadedLoraPath, manifest, baseModelSha256 },
    facts: {
      baseModelPath: modelPath,
      baseModelSha256,
      adapterSha256,
      adapterBytes,
      nipEvalEventId: evalEventId,
      nipExtReleaseEventId: releaseEventId,
    },
    bep52Swarm: {
      swarmBinaryPath: helper.binaryPath,
      btmh: shared.btmh,
      piecesRoot: shared.piecesRoot,
      pieceLength: shared.pieceLength,
      piecesRootMatchedHelper: bep52PiecesRoot === shared.piecesRoot,
      downloadedOk: true, // the helper would have failed
    },
  }
}

async function useAdapter({ localServers: { qwen4 } }: SmokeHost, page: SmokePage, spec: JsonRecord) {
  const answer = await page.invoke('localModelSetSurgicalLora', {
    spec,
    ensureRunning: true,
    fallbackRestart: true,
    timeoutMs: longestTurnMs,
  })
  // No answer at all and a refusal get different messages, so the report shows whether the request
  // was answered.
  if (!answer) throw new Error('localModelSetSurgicalLora failed: missing VantrelDesktop.ide.invoke')
  if (answer.ok !== true) {
    throw new Error(`localModelSetSurgicalLora failed: ${textOf(answer.error) ?? 'unknown error'}`)
  }
  // A second witness: the answer above says what was requested and set, these properties say what
  // the server reports. The caller compares both paths with the downloaded file.
  const props = await qwen4.fetchProps({ ensureRunning: false })
  // The first ok can be constant since a refusal has thrown above. Properties that couldn't be had
  // become false or null and then fail the path comparison in the caller.
  return {
    ipcSetLoraResult: {
      ok: true,
      activeLoraPath: textOf(answer.activeLoraPath) ?? null,
      verdict: textOf(recordOf(answer.activeSurgicalScorecard)?.verdict) ?? null,
      error: null,
    },
    sidecarProps: {
      ok: props?.ok === true,
      backend: props?.backend ?? null,
      activeLora: props?.activeLora ?? null,
      mtpReady: props?.mtpReady === true,
      contextTokens: props?.contextTokens ?? null,
    },
  }
}

/** Below the composer, and beside the conversation. */
async function lookAtScorecard(page: SmokePage) {
  const section = 'chat-info-surgical-lora-section'
  const composerBannerText = await page.text('app-surgical-lora-banner', patienceMs)
  // The button is a toggle, so it is pressed only while the section is absent; pressing it with
  // the section open would hide what is to be read.
  if (!(await page.has(section))) await page.click('app-chat-info-toggle')
  const chatInfoSectionText = await page.text(section, patienceMs)
  // Read only now, when the banner and the section have both had time to appear, so that the words
  // of both are covered.
  const bannedCryptoTermsPresent = hasBannedCryptoTerms(await page.visibleText())
  return {
    composerBannerVisible: composerBannerText !== null,
    composerBannerText,
    chatInfoSectionVisible: chatInfoSectionText !== null,
    chatInfoSectionText,
    bannedCryptoTermsPresent,
  }
}

/** Readers of the record find every field, also when there was nothing to see. */
const failure = (error: string) => ({
  ok: false,
  baseModelPath: null,
  baseModelSha256: null,
  adapterSha256: null,
  adapterBytes: 0,
  bep52Swarm: {
    swarmBinaryPath: null,
    btmh: null,
    piecesRoot: null,
    pieceLength: 0,
    piecesRootMatchedHelper: false,
    downloadedOk: false,
  },
  nipEvalEventId: null,
  nipExtReleaseEventId: null,
  ipcSetLoraResult: { ok: false, activeLoraPath: null, verdict: null, error },
  sidecarProps: { ok: false, backend: null, activeLora: null, mtpReady: false, contextTokens: null },
  scorecardUi: {
    composerBannerVisible: false,
    composerBannerText: null,
    chatInfoSectionVisible: false,
    chatInfoSectionText: null,
    bannedCryptoTermsPresent: false,
  },
  liveStreamTurn: {
    prompt: '',
    reply: null,
    metricsText: null,
    ttftMs: null,
    prefillMs: null,
    decodeMs: null,
    decodeTokPerSec: null,
    completionTokens: null,
    elapsedMs: 0,
    bannedCryptoTermsAfterTurn: false,
    error,
  },
  error,
})
