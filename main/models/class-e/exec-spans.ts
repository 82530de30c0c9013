import { type ExactReceipt, exactReceipt } from './exact-functions.ts'

/** What a call in a model's answer has come to. */
export interface ClassEExecReceipt extends Omit<ExactReceipt, 'code'> {
  /** `ok`, `constraint_refused`, or why there is no result. */
  readonly code: string
}

export interface Rewritten {
  readonly text: string
  /** One for each call, in their order. */
  readonly receipts: readonly ClassEExecReceipt[]
}

type Invoke = (name: string, numbers: readonly number[]) => ExactReceipt

const CALL = /<exec_call\s+module="([^"]+)"\s*>([\s\S]*?)<\/exec_call>/g
const RETURN =
  /<exec_return\s+module="([^"]+)"\s+ok="(true|false)"\s+receipt="sha256:([0-9a-fA-F]+)">([\s\S]*?)<\/exec_return>/g
const REFUSAL = /<exec_refuse\s+module="([^"]+)"\s+code="([^"]+)"\s+receipt="sha256:([0-9a-fA-F]+)"\s*\/>/g

/** Runs the calls that a text holds, and puts what comes of them in their places. */
export function rewriteExecCalls(text: string, invoke: Invoke): Rewritten {
  const receipts: ClassEExecReceipt[] = []
  const rewritten = text.replace(CALL, (_, name: string, body: string) => {
    const numbers = numbersOf(body)
    const receipt = numbers ? invoke(name, numbers) : refusal(name.trim(), 'malformed_exec_args')
    receipts.push(receipt)
    return spanOf(receipt)
  })
  return { text: rewritten, receipts }
}

/** For a call that wasn't run. */
export const refusal = (moduleId: string, code: string): ClassEExecReceipt => ({
  ...exactReceipt(moduleId, [], 'unknown_module', []),
  code,
})

export function spanOf({ code, moduleId, ok, outputs, sha256Receipt }: ClassEExecReceipt): string {
  const receipt = `receipt="sha256:${sha256Receipt.slice(0, 16)}"`
  if (!hasResult(code)) return `<exec_refuse module="${moduleId}" code="${code}" ${receipt}/>`
  return `<exec_return module="${moduleId}" ok="${ok}" ${receipt}>${JSON.stringify(outputs)}</exec_return>`
}

const hasResult = (code: string) => code === 'ok' || code === 'constraint_refused'

/** What a server has already put into its answer. */
export function parseExecReturns(text: string): readonly ClassEExecReceipt[] {
  const returns = [...text.matchAll(RETURN)].map(([, moduleId = '', verdict, sha256Receipt = '', body = '']) => {
    const ok = verdict === 'true'
    return { ok, moduleId, code: ok ? 'ok' : 'constraint_refused', outputs: numbersOf(body) ?? [], sha256Receipt }
  })
  const refusals = [...text.matchAll(REFUSAL)].map(([, moduleId = '', code = '', sha256Receipt = '']) => {
    return { ok: false, moduleId, code, outputs: [], sha256Receipt }
  })
  return [...returns, ...refusals]
}

function numbersOf(json: string): readonly number[] | null {
  try {
    const list: unknown = JSON.parse(json)
    return Array.isArray(list) && list.every((entry) => typeof entry === 'number') ? list : null
  } catch {
    return null
  }
}
