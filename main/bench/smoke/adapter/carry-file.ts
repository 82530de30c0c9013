/*
 * Starts one helper process that offers a file and a second one that fetches it from the first
 * over 127.0.0.1. What the first reports about the file becomes the arguments of the second, and
 * also the result. Both waits have a time limit, and both processes are stopped on success and
 * failure alike, the offering one last because the other loads from it.
 */
import { setTimeout as wait } from 'node:timers/promises'
import { type JsonRecord, numberOf, textOf } from '#shared/json/fields.ts'
import { HelperProcess, type SwarmHelper } from '../../../models/swarm/helper-process.ts'

/** A file as the swarm knows it. */
export interface SharedFile {
  readonly btmh: string
  readonly piecesRoot: string
  readonly bytes: number
  readonly pieceLength: number
  readonly listenPort: number
}

const longestReadMs = 25_000
const longestTransferMs = 45_000
const goodbyeMs = 1500

/** Neither of the two talks to anybody outside this computer. */
const alone = ['--bind', '127.0.0.1', '--no-dht', '--no-lsd', '--no-trackers']

/** Carries a file from one run of the swarm helper to another, as it travels between two people. */
export async function carryFile(
  helper: SwarmHelper,
  { from, sha256, to }: { readonly from: string; readonly to: string; readonly sha256: string },
): Promise<SharedFile> {
  // Settled by the first 'added' record; later ones change nothing.
  const added = Promise.withResolvers<JsonRecord>()
  const seeder = new HelperProcess(helper, ['seed', '--port', '0', ...alone, '--control-stdin', '--json', from], {
    onRecord: (record) => record.event === 'added' && added.resolve(record),
  })
  try {
    // Turns an early end into a failure, so that the wait doesn't last until its limit. The race
    // below also handles the rejection that comes when the seeder is stopped at the end.
    const ended = seeder.ended.then(({ code, error }) => {
      throw new Error(`vantrel-swarm seed exited early (code=${code}): ${error}`)
    })
    const shared = readSharedFile(
      await within(
        longestReadMs,
        Promise.race([added.promise, ended]),
        'Timed out waiting for vantrel-swarm BEP 52 seeder ready event',
      ),
    )
    // The checksum is the caller's own, not one that the seeder reported.
    const wanted = ['--btmh', shared.btmh, '--pieces-root', shared.piecesRoot, '--sha256', sha256]
    const place = ['--expected-bytes', `${shared.bytes}`, '--gate', 'lora', '--final', '--out', to, '--json']
    const source = ['--swarm-only', '--peer', `127.0.0.1:${shared.listenPort}`]
    const leecher = new HelperProcess(helper, ['fetch', ...alone, ...source, ...wanted, ...place], {
      onRecord: () => {},
    })
    try {
      const { code, error } = await within(
        longestTransferMs,
        leecher.ended,
        'Timed out waiting for BEP 52 leecher download',
      )
      if (code !== 0) throw new Error(`vantrel-swarm fetch failed (code=${code}): ${error}`)
    } finally {
      // Needed after a timeout too, when the process may still be running.
      await leecher.stop(0)
    }
    return shared
  } finally {
    await seeder.stop(goodbyeMs)
  }
}

/**
 * A field that can't be read becomes '' or 0 and doesn't fail here.
 */
const readSharedFile = (record: JsonRecord): SharedFile => ({
  btmh: textOf(record.btmh) ?? '',
  piecesRoot: textOf(record.piecesRoot) ?? '',
  bytes: numberOf(record.bytes) ?? 0,
  pieceLength: numberOf(record.pieceLength) ?? 0,
  listenPort: numberOf(record.listenPort) ?? 0,
})

/**
 * Only stops waiting: the work itself goes on after the limit, and the caller has to end it.
 */
async function within<Value>(limitMs: number, work: Promise<Value>, failure: string): Promise<Value> {
  const over = new AbortController()
  const late = wait(limitMs, undefined, { signal: over.signal }).then(() => {
    throw new Error(failure)
  })
  // Without the abort, the timer would keep the process alive for up to 45 seconds after the work
  // is done.
  return Promise.race([work, late]).finally(() => over.abort())
}
