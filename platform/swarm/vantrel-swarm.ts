#!/usr/bin/env node
import { homedir } from 'node:os'
import { join, resolve } from 'node:path'
import { type CommandLine, readCommandLine, readFetchRequest, readLimit, readNetworkOptions } from './command-line.ts'
import { endOfWork } from './control.ts'
import { writeRecord } from './records.ts'

// Each command imports only what it needs: most runs are short, and somebody waits for them.
const COMMANDS: Readonly<Record<string, (line: CommandLine) => Promise<void>>> = {
  fetch: fetchFile,
  seed: shareFiles,
  'inspect-torrent': async (line) => writeRecord(await (await import('./inspect-torrent.ts')).inspectTorrent(line)),
  submit: publish,
  search: askCatalogue,
  index: askCatalogue,
}

/** How a download stands is told so often. */
const PROGRESS_MS = 500

/** Hashes and torrents that outlive a run. */
const folder = join(process.env.HOME || homedir(), '.vantrel', 'swarm')

// `PROGRESS_MS` and `folder` have to stand above this block. The command runs during this
// top-level await, before any `const` further down would be initialised, while the functions below
// are hoisted and can be called already.
try {
  const line = readCommandLine(process.argv.slice(2))
  const run = COMMANDS[line.command]
  if (!run) throw new Error(`"${line.command}" is no command. There are: ${Object.keys(COMMANDS).join(', ')}.`)
  await run(line)
  // Ends the process even if something, such as an open input, would still keep the event loop
  // alive.
  process.exit()
} catch (error) {
  // Callers show this to the person.
  console.error((error as Error).message)
  process.exit(1)
}

/**
 * The transfer, the progress records and the control commands share one `Pace`, so a pause or a
 * new limit reaches the download that is already running.
 */
async function fetchFile(line: CommandLine) {
  const request = readFetchRequest(line)
  const [{ Pace }, { Transfer }, { Progress }, { Network }] = await Promise.all([
    import('./pace.ts'),
    import('./fetch/transfer.ts'),
    import('./fetch/progress.ts'),
    import('./peers/network.ts'),
  ])
  const pace = new Pace(readLimit('max-download-bps', line.flags['max-download-bps']))
  const transfer = new Transfer(request, {
    pace,
    token: huggingFaceToken(),
    // Passed as a function, so the network options are read and the network is opened only once
    // the transfer calls it.
    openNetwork: () => Network.open(readNetworkOptions(line)),
  })
  const progress = new Progress(transfer, pace)
  const tell = () => writeRecord(progress.record())
  const end = endOfWork(line.flags['control-stdin'] ?? false, {
    // Pausing and resuming are told at once; otherwise a caller could wait up to `PROGRESS_MS` for
    // the answer.
    PAUSE: () => {
      pace.pause()
      tell()
    },
    RESUME: () => {
      pace.resume()
      tell()
    },
    // Does nothing while the transfer has no crowd.
    REANNOUNCE_ALL: () => transfer.crowd?.reannounce(),
    DL_LIMIT: (limit) => pace.limit(readLimit('DL_LIMIT', limit)),
  })
  const timer = setInterval(tell, PROGRESS_MS)
  // The timer stops before the last record is written, so no periodic record can follow
  // `downloaded`. When the run fails, the timer is cleared too, the last record is skipped and the
  // error goes on to the top-level catch.
  await transfer.run(end).finally(() => clearInterval(timer))
  writeRecord(progress.record('downloaded'))
}

/** Only the host that gave it out may see it. */
function huggingFaceToken() {
  const { HF_TOKEN, HF_ENDPOINT } = process.env
  // An empty `HF_ENDPOINT` counts as none. Only scheme, host and port remain, so a path in the
  // setting doesn't matter. If it can't be parsed there is no origin, and then no token is handed
  // on.
  const origin = URL.parse(HF_ENDPOINT || 'https://huggingface.co')?.origin
  return HF_TOKEN && origin ? { origin, value: HF_TOKEN } : undefined
}

async function shareFiles(line: CommandLine) {
  const { flags, rest } = line
  const [{ Pace }, { HashStore }, { Network }, { Seeder }] = await Promise.all([
    import('./pace.ts'),
    import('./file-hashes.ts'),
    import('./peers/network.ts'),
    import('./seed/seeder.ts'),
  ])
  const uploads = new Pace(readLimit('max-upload-bps', flags['max-upload-bps']))
  const network = await Network.open(readNetworkOptions(line))
  const store = new HashStore(join(folder, 'hashes'))
  const seeder = new Seeder({ network, uploads, store, write: writeRecord, warn: console.error }, flags.paused ?? false)
  const end = endOfWork(flags['control-stdin'] ?? false, {
    ADD: (path) => seeder.add(path),
    DETACH: (key) => seeder.detach(key),
    PAUSE: () => seeder.pauseAll(true),
    RESUME: () => seeder.pauseAll(false),
    PAUSE_TORRENT: (key) => seeder.pause(key, true),
    RESUME_TORRENT: (key) => seeder.pause(key, false),
    VERIFY: (key) => seeder.verify(key),
    REANNOUNCE: (key) => seeder.reannounce(key),
    REANNOUNCE_ALL: () => seeder.reannounce(),
    STATUS: () => seeder.report(),
    LIMIT: (limit) => {
      uploads.limit(readLimit('LIMIT', limit))
      writeRecord({ event: 'limited' })
    },
    // Nothing is downloaded here, but callers set both limits and wait for both answers.
    DL_LIMIT: () => writeRecord({ event: 'dl_limited' }),
  })
  // The paths are added side by side. One that fails is reported and doesn't stop the others or
  // the run.
  for (const path of rest) void seeder.add(resolve(path)).catch((error: Error) => console.error(error.message))
  // An abort that has already happened fires no second event, so waiting without this check would
  // never end.
  if (!end.aborted) await new Promise((done) => end.addEventListener('abort', done, { once: true }))
  // The seeder uses the network, so it is closed first.
  await seeder.close()
  await network.close()
}

async function publish(line: CommandLine) {
  // Without `--dry-run` this ends in the error that `askCatalogue` throws, so nothing is written
  // to the records.
  if (!line.flags['dry-run']) return askCatalogue()
  const { previewPublishing } = await import('./publish.ts')
  writeRecord(await previewPublishing(line, join(folder, 'torrents')))
}

/** The service behind the catalogue publishes no protocol. A search shows this sentence only when there is no result. */
async function askCatalogue() {
  throw new Error("The Driftmark catalogue can't be reached by this version.")
}
