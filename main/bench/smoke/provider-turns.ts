import { existsSync } from 'node:fs'
import path from 'node:path'
import {
  ERGO_LOCAL_MODEL_OPTION_ID,
  FIREWORKS_MODEL_OPTION_ID,
  SUBQ_MODEL_OPTION_ID,
} from '#shared/models/model-ids.ts'
import { modelRow, patienceMs, type SmokePage } from './smoke-page.ts'

export interface Turn {
  readonly reply: string | null
  /** What the page says of the model's speed and price. */
  readonly metrics: string | null
  readonly err: string | null
  /** How many replies the conversation shows by then. */
  readonly count: number
}

/** Why there was no turn, for whoever wants other words than the page's. */
interface TurnErrors {
  readonly late?: string
  /** The page shows a reason. */
  readonly failed?: string
}

interface Choice {
  readonly pickerFound: boolean
  readonly rowFound: boolean
  readonly rowText: string | null
  readonly triggerTextAfter: string | null
}

const noInput = 'missing app-input'

export async function askSubq(page: SmokePage) {
  const choice = await chooseModel(page, SUBQ_MODEL_OPTION_ID)
  const turn = choice.rowFound ? await say(page, 'Reply with exactly: DESKTOP-SUBQ-VERIFIED', 35_000) : null
  const isRight = turn?.reply?.includes('DESKTOP-SUBQ-VERIFIED')
  const turnFault = turn?.err === noInput ? 'app-input not found' : turn?.err
  const fault = choice.pickerFound ? turnFault : 'app-model-trigger not visible'
  return {
    pickerRowFound: choice.rowFound,
    pickerRowText: choice.rowText,
    selectedSubq: choice.rowFound,
    replyText: isRight ? turn?.reply : null,
    errorText: fault ?? (isRight === false ? `The answer was: ${turn?.reply}` : null),
  }
}

export async function askFireworks(page: SmokePage) {
  const choice = await chooseModel(page, FIREWORKS_MODEL_OPTION_ID)
  const turn = choice.rowFound ? await say(page, 'Reply with exactly: FIREWORKS_DESKTOP_OK', 25_000) : null
  return {
    ...choice,
    replyText: turn?.err ? `ERROR: ${turn.err}` : (turn?.reply?.slice(0, 240) ?? null),
    footerText: turn?.metrics ?? null,
  }
}

/** Two turns with the local Ergo model: in the first it has to read a file, in the second to remember it. */
export async function askErgo(page: SmokePage, folder: string) {
  const choice = await chooseModel(page, ERGO_LOCAL_MODEL_OPTION_ID)
  if (!choice.rowFound) return { ...choice, turn1: null, turn2: null }
  if (await page.has('app-reply')) await page.click('app-new-chat')
  const question = `Call read on ${ergoRecipe(folder)} with offset=1 and limit=30, then reply in one short sentence with the value of ER_PHASE2_BOUND_KL.`
  const turn1 = await say(page, question, 300_000)
  const rest =
    'Now reply in one short sentence with the value of ER_PHASE2_BOUND_AGREEMENT from those same lines without calling any tool.'
  return { ...choice, turn1, turn2: turn1.reply ? await say(page, rest, 150_000) : null }
}

export const hasErgoRead = ({ turn1, turn2 }: Awaited<ReturnType<typeof askErgo>>) =>
  Boolean(turn1?.reply?.includes('0.2') && turn2?.reply?.includes('0.85'))

export async function chooseModel(page: SmokePage, modelId: string): Promise<Choice> {
  const pickerFound = await page.enterChatView()
  const rowText = pickerFound ? await page.findModel(modelId) : null
  const rowFound = await page.click(modelRow(modelId))
  if (pickerFound && !rowFound) await page.closeModelPicker()
  return { pickerFound, rowFound, rowText, triggerTextAfter: await page.text('app-model-trigger') }
}

/** Sends a prompt and waits for its own answer, whatever the conversation shows of earlier ones. */
export async function say(
  page: SmokePage,
  prompt: string,
  withinMs: number,
  { failed, late = 'timeout' }: TurnErrors = {},
): Promise<Turn> {
  const [replies = 0, errors = 0] = await page.run<number[]>(`['app-reply', 'app-error'].map(${count})`)
  if (!(await page.write(prompt))) return noTurn(noInput)
  if (!(await page.click('app-submit', patienceMs))) return noTurn('submit button stayed disabled')
  const turn = await page.until<Turn>(`(${turnSince})(${replies}, ${errors})`, withinMs, 150)
  if (!turn) return noTurn(late)
  return turn.err !== null && failed ? { ...turn, err: failed } : turn
}

export const noTurn = (err: string): Turn => ({ reply: null, metrics: null, err, count: 0 })

/** Why Agent Tavik can't be asked. Nobody else may be in its place: that could cost the person money. */
export const missingTavik = ({ pickerFound, rowFound }: Choice): string | null => {
  if (!pickerFound) return 'missing model trigger'
  return rowFound ? null : 'missing agent-tavik row'
}

const count = `(id) => document.querySelectorAll('[data-testid="' + id + '"]').length`

/** An error line is cut short; its title has all of it. */
const turnSince = `(replies, errors) => {
  const all = (id) => [...document.querySelectorAll('[data-testid="' + id + '"]')]
  const error = all('app-error').slice(errors).at(-1)
  const count = all('app-reply').length
  if (error) return { reply: null, metrics: null, err: (error.title || error.textContent).trim(), count }
  const reply = all('app-reply').slice(replies).at(-1)?.textContent.trim()
  if (!reply || all('app-stop').length > 0) return null
  return { reply, metrics: all('app-msg-metrics').at(-1)?.textContent.trim() || null, err: null, count }
}`

/** A file of the engine's own sources, as the agent finds it from its folder. */
function ergoRecipe(folder: string): string {
  const recipe = 'quorlix/lib/ergo/quant-recipe.vesk'
  const vendored = path.join('vendor/quorlix', recipe)
  if (existsSync(path.join(folder, vendored))) return vendored
  if (existsSync(path.join(folder, recipe))) return recipe
  return existsSync(vendored) ? path.resolve(vendored) : recipe
}
