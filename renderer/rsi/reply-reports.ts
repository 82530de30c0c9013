import { derive, perItem } from '#platform/page/index.ts'
import { type ActivityItem, decodeActivityItem } from '#shared/contracts/chat-session.ts'
import { type JsonRecord, listOf, recordOf, textOf } from '#shared/json/fields.ts'
import type { AppMessage } from '../app/model/transcript.ts'
import { foldRsiLoopRecord, type RsiLoopAccumulator } from './fold-loop.ts'
import { type Keyed, parseRsiCalibrationRecord, parseRsiReceiptRecord } from './read-receipts.ts'
import type { RsiCalibrationReceipt, RsiCutoffReceipt, RsiLoop, RsiPromotionReceipt } from './records.ts'
import { type RsiReport, rsiJsonCandidates } from './report-text.ts'

/** What of a message can tell of loops. */
export type TellingMessage = Pick<AppMessage, 'activity' | 'rawText' | 'role' | 'streaming' | 'text'>

/** What a reply tells of self-improvement loops. */
export interface ReplyReports {
  /** The reply without the blocks that are shown as cards. */
  readonly text: string
  readonly calibrations: readonly Keyed<RsiCalibrationReceipt>[]
  readonly receipts: readonly Keyed<RsiPromotionReceipt | RsiCutoffReceipt>[]
}

/** Computed once for each record of a message: a transcript is drawn often, and hardly any reply has something to tell. */
export const replyReports = perItem((message: TellingMessage): ReplyReports => {
  const { cards, text } = cardBlocks(message)
  // Of two reports with one key, the later line of a text holds.
  const reports = [...message.activity.flatMap((item) => reportsOfTool(item).toReversed()), ...cards]
  if (reports.length === 0) return { text, calibrations: [], receipts: [] }
  return {
    text,
    calibrations: firstOfEach(reports, parseRsiCalibrationRecord),
    receipts: firstOfEach(reports, parseRsiReceiptRecord),
  }
})

/** Whether there are cards under the reply. */
export function tellsOfLoop(message: TellingMessage): boolean {
  const { calibrations, receipts } = replyReports(message)
  return calibrations.length + receipts.length > 0
}

/** The loop as the whole conversation tells it; null when it has none. */
export const findLatestRsiLoop = derive((messages: readonly TellingMessage[]): RsiLoop | null =>
  foldReports(...messages.flatMap(loopReports)),
)

/** Keeps its result while a reply grows that tells nothing new. */
const foldReports = derive((...reports: readonly RsiReport[]) => loopIn(reports))

const loopIn = (reports: readonly RsiReport[]) =>
  reports.reduce<RsiLoopAccumulator | null>(foldRsiLoopRecord, null)?.loop ?? null

/** The loop in a session as the cloud keeps it: its messages, or a report by itself. */
export function loopOfSnapshot(answer: JsonRecord): RsiLoop | null {
  const snapshot = recordOf(answer.snapshot) ?? answer
  if (!Array.isArray(snapshot.messages)) return loopIn([{ record: snapshot, action: '' }])
  return loopIn(listOf(snapshot.messages, recordOf).map(storedMessage).flatMap(loopReports))
}

function storedMessage({ activity, role, text, tools }: JsonRecord): TellingMessage {
  const said = textOf(text) ?? ''
  const calls = listOf(tools, recordOf).map((tool) => ({ ...tool, kind: 'command' }))
  return {
    role: role === 'user' ? 'user' : 'assistant',
    text: said,
    rawText: said,
    streaming: false,
    activity: [...calls, ...listOf(activity, recordOf)].flatMap((item) => decodeActivityItem(item, '') ?? []),
  }
}

const none: readonly never[] = []

const loopReports = perItem((message: TellingMessage): readonly RsiReport[] => {
  if (message.role !== 'assistant') return none
  const said = message.rawText || message.text
  const ofTools = message.activity.flatMap(reportsOfTool)
  return speaksOfLoops(said) ? [...ofTools, ...reportsOfText(said)] : ofTools
})

/** Only what the `rsi` tools have said counts: anything else that an agent reads may hold such records, too. */
const isLoopTool = ({ command = '', kind }: ActivityItem) => kind === 'command' && /^rsi[._]/.test(command)

/** Their answers name what was done only sometimes. */
const toolActions: Readonly<Record<string, string>> = {
  onboard: 'vantrel.rsi.calibrate',
  start: 'vantrel.rsi.start',
  pause: 'vantrel.rsi.pause',
}

const reportsOfTool = perItem((item: ActivityItem): readonly RsiReport[] => {
  if (!isLoopTool(item) || !item.output) return none
  const [, tool = ''] = /^(?:rsi[._])+(\w+)/.exec(item.command ?? '') ?? []
  const action = toolActions[tool] ?? ''
  return rsiJsonCandidates(item.output).map((record) => ({ record, action }))
})

const speaksOfLoops = (text: string) => /vx-rsi-|vantrel\.rsi\.|rsi_/.test(text)

const reportsOfText = (text: string): readonly RsiReport[] =>
  [...text.matchAll(/```(?:vx-rsi-[a-z-]+|json) *\r?\n([\s\S]*?)```/gi)]
    .flatMap(([, body = '']) => (body.includes('rsi') ? rsiJsonCandidates(body) : []))
    .map((record) => ({ record, action: '' }))

const calibrationBlock = { card: 'rsi_calibration', action: 'vantrel.rsi.calibrate' }
const promotionBlock = { card: 'rsi_promotion', action: 'vantrel.rsi.promote_or_rollback' }

/** Takes the blocks that become cards out of a reply. One that can't be read stays, so that nothing is lost. */
function cardBlocks({ streaming, text }: TellingMessage): { text: string; cards: readonly RsiReport[] } {
  if (!text.includes('```vx-rsi-')) return { text, cards: none }
  const cards: RsiReport[] = []
  const left = text.replace(
    /```vx-rsi-(calibration|promotion) *\r?\n([\s\S]*?)(```|$)/gi,
    (block, kind: string, body: string, end: string) => {
      if (!end) return streaming ? '' : block
      const { card, action } = kind.toLowerCase() === 'promotion' ? promotionBlock : calibrationBlock
      const reports = rsiJsonCandidates(body).map((record) => ({ record: { _card: card, ...record }, action }))
      cards.push(...reports.toReversed())
      return reports.length > 0 ? '' : block
    },
  )
  return { text: left === text ? text : left.replace(/\n{3,}/g, '\n\n').trim(), cards }
}

function firstOfEach<Card>(
  reports: readonly RsiReport[],
  read: (report: RsiReport) => Keyed<Card> | null,
): readonly Keyed<Card>[] {
  const cards = new Map<string, Keyed<Card>>()
  for (const report of reports) {
    const card = read(report)
    if (card && !cards.has(card.key)) cards.set(card.key, card)
  }
  return [...cards.values()]
}
