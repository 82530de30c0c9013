/*
 * Reads the state of the page and puts questions to the main process through it, turning the
 * answers into flat facts for the caller to judge. `probePage` waits for the interface to mount,
 * runs one expression in the page, then sends its bridge calls one after another. `checkComposer`
 * looks at the controls around the prompt and opens the model picker on the way, so it has to
 * leave the picker closed. Missing or malformed answers become false, zero or null, not errors.
 */
import { decodeLocalModelSnapshot } from '#shared/contracts/local-model.ts'
import { type JsonRecord, recordOf } from '#shared/json/fields.ts'
import {
  ERGO_LOCAL_MODEL_OPTION_ID,
  FIREWORKS_MODEL_OPTION_ID,
  LOCAL_MODEL_OPTION_ID,
  QWEN4_LOCAL_MODEL_OPTION_ID,
  SUBQ_MODEL_OPTION_ID,
} from '#shared/models/model-ids.ts'
import { patienceMs, type SmokePage } from './smoke-page.ts'

interface PageFacts {
  readonly hostAttr: string
  readonly osAttr: string
  readonly hasBridge: boolean
  readonly appChildren: number
  readonly initialState: JsonRecord | null
}

/** What the page is, and what the main process answers when it asks. */
export async function probePage(page: SmokePage) {
  // The count is 0 until something is mounted, which is falsy, so the wait goes on. Reading the
  // facts sooner could report an empty page that was still starting.
  await page.until(`document.getElementById('app')?.childElementCount`, patienceMs)
  const facts = await page.run<PageFacts>(pageFacts)
  const state = await page.invoke('ideGetState')
  // A missing answer counts the same as a refusal; `ok` has to be exactly `true`.
  const isAnswered = async (method: string, params?: JsonRecord) => (await page.invoke(method, params))?.ok === true
  // `ideOk` and `appsCount` rest on the length of a list, the others on the `ok` flag. An empty
  // model list therefore means `ideOk: false`.
  const answers = {
    ideOk: listLength(state?.models) > 0,
    dirOk: await isAnswered('ideListDir', { relDir: '' }),
    appsCount: listLength((await page.invoke('ideDetectApps'))?.apps),
    permsOk: await isAnswered('ideSavedPermissions'),
    mcpOk: await isAnswered('ideMcpStatus'),
    wtOk: await isAnswered('ideGitWorktrees'),
    voiceOk: await isAnswered('voiceGetConfig'),
  }
  const subq = await page.invoke('subqGetStatus')
  const fireworks = await page.invoke('fireworksGetStatus')
  // An entry that isn't a record stays in the list as undefined, so `modelCount` still includes it
  // though it matches no id.
  const models = Array.isArray(state?.models) ? state.models.map((model) => recordOf(model)?.id) : []
  const localModel = decodeLocalModelSnapshot(state?.localModel)
  return {
    url: page.url,
    ...facts,
    ...answers,
    subqOk: subq?.ok === true,
    subqStatus: subq?.subqStatus ?? state?.subqStatus ?? null,
    subqInModels: models.includes(SUBQ_MODEL_OPTION_ID),
    fireworksOk: fireworks?.ok === true,
    fireworksReachable: recordOf(fireworks?.fireworksStatus)?.reachable === true,
    fireworksModelInModels: models.includes(FIREWORKS_MODEL_OPTION_ID),
    ergoLocalInModels: models.includes(ERGO_LOCAL_MODEL_OPTION_ID),
    qwen4LocalInModels: models.includes(QWEN4_LOCAL_MODEL_OPTION_ID),
    localModelInModels: models.includes(LOCAL_MODEL_OPTION_ID),
    modelCount: models.length,
    localModel,
    qwen4SnapshotPresent: Boolean(localModel?.qwen4 && localModel.variants.some(({ id }) => id.startsWith('qwen4-'))),
  }
}

/** What stands around the prompt while nothing runs. */
export async function checkComposer(page: SmokePage, hasQwen4: boolean) {
  const hasVxModelTrigger = await page.enterChatView()
  // The row is looked for just where the platform can run the model. Null therefore also stands
  // for "not looked for", and the caller has to weigh it against `hasQwen4`.
  const row = hasVxModelTrigger && hasQwen4 ? await page.findModel(QWEN4_LOCAL_MODEL_OPTION_ID) : null
  // Nothing is chosen here, so the picker has to be closed by hand, whether or not the row was
  // found.
  if (hasVxModelTrigger && hasQwen4) await page.closeModelPicker()
  return {
    hasVxModelTrigger,
    hasDuplicateAppModelTrigger: await page.run<boolean>(
      `document.querySelectorAll('[data-testid="app-model-trigger"]').length > 1`,
    ),
    hasCwdTrigger: await page.has('app-cwd-trigger'),
    hasIdleJobsStrip: await page.has('app-jobs-strip'),
    hasIdleJobsHeaderPill: await page.has('app-header-jobs-btn'),
    hasQwen4PickerRow: row !== null,
    qwen4PickerRowText: row?.slice(0, 160) ?? null,
  }
}

const listLength = (value: unknown) => (Array.isArray(value) ? value.length : 0)

/**
 * Source text that is evaluated in the page, so it can't use imports or variables of this module.
 * The fallbacks let a page without the bridge report `hasBridge: false` instead of throwing. The
 * bridge check reads `initialState` from `VantrelDesktop`, while the returned one is awaited from
 * `desktopCompatBridge`.
 */
const pageFacts = `(async () => {
  const { desktopHost = '', desktopOs = '' } = document.documentElement.dataset
  const { agent, ide, bridgeVersion, initialState } = globalThis.VantrelDesktop ?? {}
  return {
    hostAttr: desktopHost,
    osAttr: desktopOs,
    hasBridge:
      typeof agent?.postMessage === 'function' &&
      typeof ide?.invoke === 'function' &&
      bridgeVersion === 1 &&
      typeof initialState?.os === 'string',
    appChildren: document.getElementById('app')?.childElementCount ?? 0,
    initialState: (await globalThis.desktopCompatBridge?.initialState) ?? null,
  }
})()`
