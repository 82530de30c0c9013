import { stat } from 'node:fs/promises'
import path from 'node:path'
import { slashed } from '#platform/engine/index.ts'
import { type JsonRecord, textOf } from '#shared/json/fields.ts'
import { isInside } from '../../exec/workspace/paths.ts'
import type { HarnessPluginContext } from '../context.ts'
import { pathArgument } from '../core/tool-calls.ts'

const grouped = new Intl.NumberFormat('en-US')

/**
 * Why a `write` or `edit` into one of the session's stores may not happen: the store would hold more than it may.
 * Undefined for everything else. A patch is judged afterwards, when the store learns of the files.
 */
export async function checkStoreQuotaForWrite(
  { folders, neighbours, options, sessionCwd }: HarnessPluginContext,
  sessionId: string,
  tool: string,
  input: JsonRecord,
): Promise<string | undefined> {
  const named = tool === 'write' || tool === 'edit' ? pathArgument(input) : ''
  if (!named || !neighbours.openStore) return
  const file = path.resolve(sessionCwd(sessionId), named)
  const { store, personalStore } = folders.ofSession(sessionId)
  const place = [store, personalStore].find(({ files }) => isInside(files, file))
  if (!place) return

  const relPath = slashed(path.relative(place.files, file))
  const size = tool === 'write' ? bytesOf(textOf(input.content)) : await sizeAfterEdit(file, input)
  const opened = await neighbours.openStore({ storeRoot: place.root, quotaBytes: options.storeQuotaBytes })
  try {
    const { allowed, quotaBytes, projectedBytes } = await opened.checkQuotaForWrite(relPath, size)
    if (allowed) return
    const [bytes, quota, projected] = [size, quotaBytes, projectedBytes].map((number) => grouped.format(number))
    return `Refused: store write to '${relPath}' (${bytes} bytes) exceeds store quota (${quota} bytes; projected=${projected}).`
  } finally {
    await opened.close()
  }
}

async function sizeAfterEdit(file: string, input: JsonRecord): Promise<number> {
  const before = await stat(file).catch(() => undefined)
  return Math.max(0, (before?.size ?? 0) - bytesOf(textOf(input.oldString)) + bytesOf(textOf(input.newString)))
}

const bytesOf = (text = '') => Buffer.byteLength(text)
