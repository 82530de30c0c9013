import { randomBytes } from 'node:crypto'

export type IdKind = 'ses' | 'msg' | 'sh' | 'per' | 'frm' | 'rule' | 'acc'

const timeLength = 9 // base 36, enough until the year 5188
const countLength = 3
const randomLength = 10

let lastTime = 0
let count = 0

/** A new id such as `msg_0mg3k2l9x0004f1w9z3kq7`. Ids sort by the time they were made, also within a millisecond. */
export function newID(kind: IdKind): string {
  const now = Date.now()
  // A clock that was set back must not turn the order around.
  if (now > lastTime) {
    lastTime = now
    count = 0
  } else count++
  return `${kind}_${base36(lastTime, timeLength)}${base36(count, countLength)}${randomText(randomLength)}`
}

/** When it was made. */
export const timeOf = (id: string): number => Number.parseInt(id.replace(/^[a-z]+_/, '').slice(0, timeLength), 36)

/** Also of different kinds. */
export const isNewer = (id: string, than: string): boolean => id.replace(/^[a-z]+/, '') > than.replace(/^[a-z]+/, '')

function base36(value: number, length: number): string {
  return value.toString(36).padStart(length, '0')
}

function randomText(length: number): string {
  let text = ''
  for (const byte of randomBytes(length)) text += (byte % 36).toString(36)
  return text
}
