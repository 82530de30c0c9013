import { mkdtemp, readFile, rm, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { DriftmarkCatalogue } from './driftmark-catalogue.ts'
import { SwarmTransferSupervisor } from './swarm-transfers.ts'

/** With a helper that is a script. What it writes into the file `$SEEN` can be read. */
async function setUp(script: string) {
  const rootDir = await mkdtemp(path.join(tmpdir(), 'transfers-'))
  onTestFinished(() => rm(rootDir, { recursive: true }))
  const [binaryPath, seen] = [path.join(rootDir, 'helper'), path.join(rootDir, 'seen')]
  await writeFile(binaryPath, `#!/bin/sh\n${script}\n`, { mode: 0o755 })
  const helper = { binaryPath, env: { SEEN: seen, PATH: process.env.PATH } }
  let list: string | null = null
  const kept = {
    load: () => list,
    save(text: string) {
      list = text
    },
    clear() {
      list = null
    },
  }
  const open = () =>
    new SwarmTransferSupervisor({
      helper,
      rootDir,
      kept,
      catalogue: new DriftmarkCatalogue(helper),
      getLimit: () => -1,
      getHfFirst: () => false,
      getHfToken: () => null,
      getDriftmarkKey: () => null,
      onChange() {},
      onCompletedFile() {},
    })
  return { open, transfers: open(), readSeen: () => readFile(seen, 'utf8') }
}

test.each([
  [{ webseedUrl: 'http://host/model.gguf' }, true],
  [{ webseedUrl: 'http://host/model.gguf?signature=secret' }, false],
  [{ webseedUrl: 'http://ada:secret@host/model.gguf' }, false],
  [{ magnet: `magnet:?xt=urn:btih:${'a'.repeat(40)}&dn=model.gguf` }, true],
  [{ magnet: `magnet:?xt=urn:btih:${'a'.repeat(40)}&dn=model.gguf&tr=http%3A%2F%2Fhost%2Fsecret%2Fannounce` }, false],
])('nobody else on this computer reads the secrets in a link: %j', async (link, isArgument) => {
  const { readSeen, transfers } = await setUp(
    'echo "$*" > "$SEEN"; env >> "$SEEN"; echo "ENOSPC: no space left" >&2; exit 1',
  )
  await transfers.startTransfer(link)
  await expect.poll(() => transfers.getActiveSnapshots().rows[0]?.state).toBe('error')
  expect(transfers.getActiveSnapshots().rows[0]?.error).toBe('Insufficient free disk space for model.gguf.')
  const [args, ...environment] = (await readSeen()).split('\n')
  const [address = ''] = Object.values(link)
  expect(args!.includes(address)).toBe(isArgument)
  expect(environment.some((line) => line.endsWith(`=${address}`))).toBe(!isArgument)
  expect(args).not.toContain('secret')
})

test('a transfer that begins again waits until its old run writes no more', async () => {
  const { readSeen, transfers } = await setUp(
    'echo begun >> "$SEEN"; cat > /dev/null; sleep 0.3; echo ended >> "$SEEN"',
  )
  onTestFinished(() => transfers.close())
  const link = { webseedUrl: 'http://host/model.gguf' }
  await transfers.startTransfer(link)
  await expect.poll(readSeen).toBe('begun\n')
  await Promise.all([transfers.detach(transfers.getActiveSnapshots().rows[0]!.id), transfers.startTransfer(link)])
  await expect.poll(readSeen).toBe('begun\nended\nbegun\n')
})

test('what a quit program had begun to fetch waits, and can go on or be put away', async () => {
  const { open, readSeen, transfers } = await setUp(
    `while [ "$1" != --out ]; do shift; done; mkdir -p "$(dirname "$2")"; echo half >> "$2.part"; echo "$2" >> "$SEEN"
    echo '{"totalBytes":10,"verifiedBytes":5}'; cat > /dev/null; exit 1`,
  )
  const [first, second] = await Promise.all(
    ['ada', 'bob'].map((name) =>
      transfers.startTransfer({ webseedUrl: `http://${name}:secret@host/${name}/model.gguf` }),
    ),
  )
  await expect.poll(() => transfers.getActiveSnapshots().rows.map(({ verifiedBytes }) => verifiedBytes)).toEqual([5, 5])
  await transfers.close()

  const later = open()
  onTestFinished(() => later.close())
  later.restore()
  const waiting = { state: 'paused', displayName: 'model.gguf', verifiedBytes: 5, totalBytes: 10 }
  expect(later.getActiveSnapshots().rows).toMatchObject([waiting, waiting])
  if (!first?.ok || !second?.ok) throw new Error('They never began.')
  later.pause(first.id, false)
  const begun = async () => (await readSeen()).trim().split('\n').toSorted()
  await expect.poll(begun).toEqual([first, second, first].map(({ outPath }) => outPath).toSorted())
  await later.detach(second.id)
  await expect(readFile(`${second.outPath}.part`)).rejects.toThrow('ENOENT')
  const last = open()
  last.restore()
  expect(last.getActiveSnapshots().rows.map(({ id }) => id)).toEqual([first.id])
})
