/*
 * Runs a bridge over a real ledger file in a temporary folder: facts go in, come back through
 * list, search and export, and then a foreign line is appended to show that reading yields nothing
 * and writing is refused.
 */
import { appendFileSync, mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { afterAll, expect, test } from 'vitest'
import { VerifiedMemoryLedger } from './ledger/verified-memory-ledger.ts'
import { LocalMemoryBridge } from './local-memory-bridge.ts'

const folder = mkdtempSync(path.join(tmpdir(), 'vantrel-bridge-'))
afterAll(() => rmSync(folder, { recursive: true }))

test('facts are listed as long as their ledger can be trusted', async () => {
  const logPath = path.join(folder, 'events.jsonl')
  const bridge = new LocalMemoryBridge(new VerifiedMemoryLedger({ logPath }))
  await bridge.remember({ key: 'drink', value: 'Tea' })
  await bridge.remember({ key: 'port', value: '8080', scope: 'project', projectRoot: folder })
  const keys = (facts: readonly { key: string }[]) => facts.map(({ key }) => key)
  expect(keys(await bridge.listFacts({ scope: 'user' }))).toEqual(['drink'])
  expect(keys(await bridge.searchFacts(' TEA'))).toEqual(['drink'])
  // An empty query is contained in every text, so nothing is filtered out.
  expect(keys(await bridge.searchFacts(''))).toEqual(['port', 'drink'])
  expect(keys((await bridge.exportPromotableFacts([' port '])).clean)).toEqual(['port'])

  // Valid JSON, but no link of the chain, so the whole ledger stops verifying.
  appendFileSync(logPath, '{}\n')
  expect(await bridge.listFacts()).toEqual([])
  expect(await bridge.remember({ key: 'drink', value: 'Milk' })).toMatchObject({ ok: false })
})
