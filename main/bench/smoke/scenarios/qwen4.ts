/*
 * Takes the local Qwen4 model through its picker row, its settings, a first answer, a file read, a
 * question from memory, an image and the live 3D pane, then hands named checks to `judge`. Another
 * local model is started beforehand where one is installed, to see that it is gone once Qwen4
 * runs. The first three questions share one chat, since the third relies on what the second read;
 * the image gets a new one. `ask` collects the engine's telemetry straight after each turn, and
 * the checks and cache figures are drawn from those copies. Switching to another model comes last,
 * because it takes the pane away.
 */
import { type JsonRecord, recordOf } from '#shared/json/fields.ts'
import { QWEN4_LOCAL_MODEL_OPTION_ID } from '#shared/models/model-ids.ts'
import { buildSplitPngProbeImage } from '../../../local-servers/qualification/probe-image.ts'
import { judge } from '../judge.ts'
import { chooseModel, say, type Turn } from '../provider-turns.ts'
import { Screenshots } from '../screenshots.ts'
import type { SmokeHost } from '../smoke-host.ts'
import { element, modelRow, patienceMs, type SmokePage } from '../smoke-page.ts'
import { hasBannedCryptoTerms } from '../wallet-words.ts'
import { withSmokeWorkspace } from '../workspace.ts'

/**
 * The first value is asked for with the tool, the second only afterwards and without it. The
 * second can thus be known just from having read the whole file earlier in the chat.
 */
const file = { name: 'qwen4-probe.txt', text: 'QWEN4_TOOL_SECRET=birch-1365\nQWEN4_SECOND_FACT=quartz-506\n' }
/** The first turn begins with the start of the server. */
const longestTurnMs = 180_000

/**
 * The checks look for plain pieces of the replies: 391, which is 17 * 20 + 17 * 3 = 340 + 51, the
 * two values from the file, and the words red and blue.
 */
const questions = {
  cold: 'Compute 17 * 23 step by step, then reply in one short sentence containing the exact number 391 and the marker QWEN4_COLD_STREAM_OK. Do not call any tools.',
  tool: 'Use the read tool to read qwen4-probe.txt in the current workspace, then reply in one short sentence stating the exact value of QWEN4_TOOL_SECRET.',
  memory:
    'Without calling any tools, what was the exact value of QWEN4_SECOND_FACT from qwen4-probe.txt? Reply in one short sentence.',
  vision:
    'Look carefully at the attached image. What color is the left half of the image and what color is the right half? Reply in one short sentence.',
}

/** Qwen4 on this computer thinks, drafts, reads files, remembers and sees, and people can watch it. Needs the real model. */
export async function runQwen4ProbeSmoke(host: SmokeHost, page: SmokePage, screenshotDir?: string) {
  const { qwen4 } = host.localServers
  const screenshots = new Screenshots(page, screenshotDir)
  // Leaves the list of models open, which the step to the settings starts from.
  const shown = await lookAtPicker(page)
  await screenshots.take('01-qwen4-model-picker.png')
  const settingsUi = await lookAtSettings(page)
  await screenshots.take('02-qwen4-settings-local-models.png')
  await page.leaveSettings()
  const { triggerTextAfter } = await chooseModel(page, QWEN4_LOCAL_MODEL_OPTION_ID)
  const picker = {
    ...shown,
    triggerTextAfter,
    sidebarCreditsText: await page.text('app-sidebar-credits-amount'),
    attachButtonEnabled: await page.run<boolean>(`${element('vx-attach-image-btn')}?.dataset.disabled !== 'true'`),
  }
  // Started before the first Qwen4 turn, so that there is a server which has to give way.
  const zuzuravBaseUrl = await startZuzurav(host)
  // When no other model could be started this is false, and the check `oneServer` then rests on
  // Qwen4's own state and health.
  const zuzuravAliveBeforeQwen4 = (await askHealth(zuzuravBaseUrl)) !== null

  return withSmokeWorkspace(host, file, async () => {
    await page.click('app-new-chat')
    const coldStreamTurn1 = await ask(host, page, questions.cold)
    // Follows the first answer, because the pane's speed is read as that of a finished turn.
    const viz3d = await lookAtViz(page)
    await screenshots.take('04-qwen4-live-3d-viz.png')
    const { binaryPath, kernelsPath } = qwen4.resolvePaths()
    // Gathered after the first turn, which is what brings the Qwen4 server up. Both servers are
    // asked for their health, so the check doesn't rest on the snapshot alone.
    const sidecarMutex = {
      zuzuravTested: zuzuravAliveBeforeQwen4,
      zuzuravBaseUrl,
      zuzuravAliveBeforeQwen4,
      zuzuravAliveAfterQwen4: (await askHealth(zuzuravBaseUrl)) !== null,
      qwen4BinaryPath: binaryPath,
      qwen4KernelsPath: kernelsPath,
      qwen4ServerSnapshot: qwen4.getServerSnapshot(),
      qwen4HealthRaw: await askHealth(qwen4.getServerSnapshot().baseUrl),
    }
    const tool = await ask(host, page, questions.tool)
    const postToolCachedTokens = tool.telemetry?.cachedTokens ?? 0
    const toolCallTurn2A = { ...tool, secretMatched: says(tool, 'birch-1365'), postToolCachedTokens }
    const memory = await ask(host, page, questions.memory)
    // `||` and not `??`, so a 0 also falls back to the turn before: with 0 cached tokens here and
    // 512 in the tool turn, 512 is reported.
    const prefixCacheTurn2B = {
      ...memory,
      secondFactMatched: says(memory, 'quartz-506'),
      cachedTokens: memory.telemetry?.cachedTokens || postToolCachedTokens,
      cacheHitRate: hitRateOf(memory) || hitRateOf(tool),
    }
    // Keeps the text questions out of the image turn.
    await page.click('app-new-chat')
    // Returns once the preview is there or the wait is over, so the question isn't sent ahead of
    // the image.
    const attachmentPreviewRendered = await attach(page, buildSplitPngProbeImage())
    const vision = await ask(host, page, questions.vision)
    const visionTurn3 = {
      ...vision,
      visionReady: qwen4.isVisionReady(),
      attachmentPreviewRendered,
      attachmentError: await page.text('vx-attachment-error'),
      identifiedRedAndBlue: says(vision, 'red', 'blue'),
    }
    await screenshots.take('03-qwen4-live-vision-chat.png')
    const hiddenOnNonQwen4 = await leaveQwen4(page)

    const { telemetry } = coldStreamTurn1
    // Texts that weren't found become null and fail their check instead of throwing. The details
    // must have a word `Vision` after ` ctx`, with nothing but punctuation or spaces between them,
    // as in ` ctx · Vision ·`. Drafting needs an average above 1, so exactly 1 isn't enough.
    const checks = {
      picker: picker.rowText?.includes('$0.00') === true && / ctx\W+Vision\W/.test(picker.detailsText ?? ''),
      settings:
        settingsUi.costBadgeText?.includes('$0') === true &&
        /GPU.*disk/i.test(settingsUi.memorySplitText ?? '') &&
        [settingsUi.mtpBadgeText, settingsUi.mmprojBadgeText].every((text) => /active|installed/i.test(text ?? '')) &&
        !settingsUi.bannedCryptoTermsPresent,
      oneServer:
        sidecarMutex.qwen4ServerSnapshot.state === 'ready' &&
        sidecarMutex.qwen4HealthRaw?.status === 'ok' &&
        !sidecarMutex.zuzuravAliveAfterQwen4,
      coldStream: says(coldStreamTurn1, '391') && Boolean(telemetry?.reasoningTokens && telemetry.decodeTokPerSec),
      drafting: telemetry?.duzezeActive === true && (telemetry.avgAccept ?? 0) > 1,
      toolCall: toolCallTurn2A.readToolExecuted && toolCallTurn2A.secretMatched,
      memory: prefixCacheTurn2B.secondFactMatched && prefixCacheTurn2B.cachedTokens > 0,
      vision: visionTurn3.visionReady && attachmentPreviewRendered && visionTurn3.identifiedRedAndBlue,
      visualiser: viz3d.canvasWidth > 100 && viz3d.canvasHeight > 100 && hiddenOnNonQwen4,
    }
    return {
      ...judge(checks),
      picker,
      settingsUi,
      sidecarMutex,
      coldStreamTurn1: {
        ...coldStreamTurn1,
        thinkingStreamed: (telemetry?.reasoningTokens ?? 0) > 0,
        mtpActive: telemetry?.duzezeActive === true,
        avgAccept: telemetry?.avgAccept ?? 0,
        decodeTokPerSec: telemetry?.decodeTokPerSec ?? 0,
      },
      toolCallTurn2A,
      prefixCacheTurn2B,
      visionTurn3,
      viz3d: { ...viz3d, hiddenOnNonQwen4 },
      screenshots: screenshots.files,
    }
  })
}

async function lookAtPicker(page: SmokePage) {
  const pickerFound = await page.enterChatView()
  const rowText = await page.findModel(QWEN4_LOCAL_MODEL_OPTION_ID)
  // The details belong to the row under the pointer, and no real pointer moves here. The event
  // bubbles, so a listener further up in the page gets it too.
  await page.run(`${element(modelRow(QWEN4_LOCAL_MODEL_OPTION_ID))}?.dispatchEvent(
    new PointerEvent('pointermove', { bubbles: true }),
  )`)
  return { pickerFound, rowFound: rowText !== null, rowText, detailsText: await page.text('model-picker-details') }
}

/** Goes there from the open list of models. */
async function lookAtSettings(page: SmokePage) {
  await page.click('model-picker-manage-btn')
  // Waits for the section before unfolding its advanced part, and then for a row inside, so that
  // the texts below aren't read from a half-drawn page.
  const sectionFound = await page.has('app-local-model-qwen4-section', patienceMs)
  await page.unfold('app-local-model-advanced')
  await page.has('app-local-model-qwen4-ctx-row', patienceMs)
  return {
    sectionFound,
    costBadgeText: await page.text('app-local-model-qwen4-cost-badge'),
    memorySplitText: await page.text('app-local-model-qwen4-memory-split'),
    mtpBadgeText: await page.text('app-local-model-qwen4-mtp-badge'),
    mmprojBadgeText: await page.text('app-local-model-qwen4-mmproj-badge'),
    ctxRowText: await page.text('app-local-model-qwen4-ctx-row'),
    bannedCryptoTermsPresent: hasBannedCryptoTerms(await page.visibleText()),
  }
}

/** Only one model fits into the memory: this one has to make room. Null when it can't be started here. */
async function startZuzurav({ localModels, localServers }: SmokeHost): Promise<string | null> {
  const { variants } = localModels.buildSnapshot()
  // Qwen4's own family doesn't count, as starting it would leave nothing to displace.
  if (!variants.some(({ installed, modelFamily }) => installed && modelFamily !== 'qwen4-35b-a3b')) return null
  // A start that fails is treated like a model that isn't installed.
  return localServers.facade.ensureServerBaseUrl().catch(() => null)
}

/** What a server says of itself; null when it says nothing. */
async function askHealth(baseUrl: string | null): Promise<JsonRecord | null> {
  if (!baseUrl) return null
  // Health lies beside `/v1`, not under it: a base that ends in `/v1`, `/v1/` or a plain slash
  // loses that ending before `/health` is added.
  const health = `${baseUrl.replace(/(\/v1)?\/*$/, '')}/health`
  try {
    const answer = await fetch(health, { signal: AbortSignal.timeout(15_000) })
    // A bad status, JSON that isn't a record, a refused connection and 15 seconds of silence all
    // give null, so callers can ask a server that may be gone.
    return answer.ok ? (recordOf(await answer.json()) ?? null) : null
  } catch {
    return null
  }
}

async function ask({ engine }: SmokeHost, page: SmokePage, question: string) {
  // Taken before the question, because the engine's list of recent tools may still hold calls from
  // earlier turns.
  const begin = Date.now()
  const { err, metrics: metricsText, reply } = await say(page, question, longestTurnMs)
  const messages = `document.querySelectorAll('[data-testid="app-assistant-msg"]')`
  // The last assistant message as it stands in the page, beside the reply from `say`. Not looked
  // up when there was no reply.
  const assistantFullText =
    reply && (await page.run<string | null>(`[...${messages}].at(-1)?.textContent.trim() ?? null`))
  const tools = engine.getDiagnostics().recentTools.filter(({ atMs }) => atMs >= begin)
  // A tool with `read` anywhere in its name counts, but only if its call succeeded.
  const readToolExecuted = tools.some(({ name, ok }) => ok && /read/i.test(name))
  return { reply, metricsText, assistantFullText, err, telemetry: engine.getLocalTelemetry(), readToolExecuted }
}

/** How much of its prompt the model had read before. */
const hitRateOf = ({ telemetry }: Awaited<ReturnType<typeof ask>>) => telemetry?.cacheHitRate ?? 0

/**
 * Only the reply is put in lower case, so the words must be given that way: `red` finds `Red`, but
 * `Red` would find nothing. Without a reply the result is false.
 */
const says = ({ reply }: Pick<Turn, 'reply'>, ...words: readonly string[]): boolean =>
  words.every((word) => reply?.toLowerCase().includes(word))

const pane = 'app-qwen4-viz-pane'
const menuItem = 'app-header-qwen4-3d-btn'

async function lookAtViz(page: SmokePage) {
  // The menu is opened only when the pane isn't there yet, since the button for it lies in that
  // menu.
  if (!(await page.has(pane))) await page.click('app-header-menu')
  const headerBtnFound = await page.click(menuItem, patienceMs)
  const paneOpened = await page.has(pane, patienceMs)
  // A missing canvas is replaced by an empty object and so measures 0 by 0, which fails the check
  // for more than 100 each way.
  const size = `(({ clientWidth: canvasWidth = 0, clientHeight: canvasHeight = 0 }) => ({ canvasWidth, canvasHeight }))`
  const canvasMounted = await page.has('app-qwen4-viz-canvas', patienceMs)
  const canvas = await page.run<{ canvasWidth: number; canvasHeight: number }>(
    `${size}(${element('app-qwen4-viz-canvas')} ?? {})`,
  )
  // The tab comes first, then its details are awaited and unfolded, and then the speed is read.
  await page.click('tab-moe_256')
  await page.has('app-qwen4-viz-details', patienceMs)
  await page.unfold('app-qwen4-viz-details')
  const speedReadoutAfterTurn1 = await page.text('app-qwen4-viz-kpi-speed', patienceMs)
  return { headerBtnFound, paneOpened, canvasMounted, ...canvas, speedReadoutAfterTurn1 }
}

async function attach(page: SmokePage, png: Buffer): Promise<boolean> {
  // A script can't type a path into a file input, so a `DataTransfer` supplies the file list.
  // Setting `files` fires no event, hence the `change` sent by hand. Base64 has no quotes or
  // backslashes and can't break out of the string it is put into.
  await page.run(`{
    const bytes = Uint8Array.from(atob('${png.toString('base64')}'), (letter) => letter.charCodeAt(0))
    const chosen = new DataTransfer()
    chosen.items.add(new File([bytes], 'split-red-blue.png', { type: 'image/png' }))
    const input = ${element('vx-attach-image-input')}
    input.files = chosen.files
    input.dispatchEvent(new Event('change', { bubbles: true }))
  }`)
  return page.has('vx-attachment-preview', patienceMs)
}

/** With another model there is nothing to watch. True, too, when there is no other. */
async function leaveQwen4(page: SmokePage): Promise<boolean> {
  await page.findModel(QWEN4_LOCAL_MODEL_OPTION_ID)
  // Takes rows that can be clicked and leaves out Agent Tavik as well as Qwen4.
  const others = `[...document.querySelectorAll('[data-testid^="model-picker-row-"]:enabled')]
    .filter(({ dataset }) => !/qwen4|agent-tavik/.test(dataset.testid))`
  // The comma makes the expression true after the click. With an empty list it is false and
  // nothing is clicked.
  const hasOther = await page.run<boolean>(`((other) => other !== undefined && (other.click(), true))(${others}[0])`)
  // Nothing was chosen, so the list is still open and has to be closed here.
  if (!hasOther) return page.closeModelPicker().then(() => true)
  const isGone = (await page.until(`${element(pane)} === null`, patienceMs)) !== null
  await page.click('app-header-menu')
  // The focus button shows that the menu is drawn. After that the 3D entry is looked for without
  // waiting, as it should be absent.
  const isOffered = (await page.has('app-header-focus-btn', patienceMs)) && (await page.has(menuItem))
  await page.press('Escape', 'app-header-focus-btn')
  // Goes back to Qwen4, so the window is left with the model the scenario had chosen.
  await chooseModel(page, QWEN4_LOCAL_MODEL_OPTION_ID)
  return isGone && !isOffered
}
