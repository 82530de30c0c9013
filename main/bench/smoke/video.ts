import { execFile } from 'node:child_process'
import { mkdir, mkdtemp, rm, stat, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import { promisify } from 'node:util'
import { isFilledFile } from '../../local-servers/filled-file.ts'
import { Screenshots } from './screenshots.ts'
import type { SmokePage } from './smoke-page.ts'

const pauseMs = 80
const encodingLimitMs = 120_000
/** How long a picture is shown, in seconds. Where nothing happens for longer, the film goes on. */
const [shortest, longest, last] = [0.04, 2.5, 1.5]

const places = ['/opt/homebrew/bin/ffmpeg', '/usr/local/bin/ffmpeg', '/usr/bin/ffmpeg']

/** 15 pictures a second, 1920 pixels wide, and in the colours and the order of data that every player takes. */
const film = [
  ...['-vf', 'fps=15,scale=1920:-2:flags=lanczos:in_range=full:out_range=tv,format=yuv420p', '-color_range', 'tv'],
  ...['-c:v', 'libx264', '-preset', 'fast', '-crf', '18', '-pix_fmt', 'yuv420p', '-movflags', '+faststart'],
]

/** A film of the page in real time, with pictures of its great moments beside it. Needs ffmpeg. */
export class PageVideo {
  readonly #keyframes: Screenshots
  readonly #keyframesDir: string
  readonly #page: SmokePage
  readonly #output: string
  readonly #frames: { readonly file: string; readonly atMs: number }[] = []
  readonly #filming: Promise<string>
  #isOver = false

  constructor(page: SmokePage, output: string) {
    this.#page = page
    this.#output = path.resolve(output)
    const { dir, name } = path.parse(this.#output)
    this.#keyframesDir = path.join(dir, `${name}-keyframes`)
    this.#keyframes = new Screenshots(page, this.#keyframesDir)
    this.#filming = this.#film()
    this.#filming.catch(() => {}) // `finish` tells of it, which may be minutes later
  }

  /** A picture of a great moment. */
  async keep(moment: string): Promise<void> {
    const number = `${this.#keyframes.files.length + 1}`.padStart(2, '0')
    await this.#keyframes.take(`${number}-${moment}.png`)
  }

  /** Null without ffmpeg, or when there was nothing to see. Fails when ffmpeg does. */
  async finish() {
    this.#isOver = true
    const folder = await this.#filming
    try {
      const ffmpeg = places.find(isFilledFile)
      if (!ffmpeg || this.#frames.length < 2) return null
      const { list, seconds } = cut(this.#frames)
      const listFile = path.join(folder, 'frames.ffconcat')
      await mkdir(path.dirname(this.#output), { recursive: true })
      await writeFile(listFile, list)
      const source = ['-y', '-f', 'concat', '-safe', '0', '-i', listFile]
      await promisify(execFile)(ffmpeg, [...source, ...film, this.#output], { timeout: encodingLimitMs })
      return {
        outputPath: this.#output,
        frameCount: this.#frames.length,
        durationSec: Math.round(seconds * 100) / 100,
        bytes: (await stat(this.#output)).size,
        keyframesDir: this.#keyframesDir,
        keyframes: this.#keyframes.files,
      }
    } finally {
      await rm(folder, { recursive: true, force: true, maxRetries: 5 })
    }
  }

  /** One picture after the other until it is over, and one of the end. Gives their folder. */
  async #film(): Promise<string> {
    const folder = await mkdtemp(path.join(tmpdir(), 'vx-video-'))
    for (let isLast = false; !isLast; await wait(pauseMs)) {
      isLast = this.#isOver
      const picture = await this.#page.capture().catch(() => new Uint8Array()) // one less
      if (picture.length === 0) continue
      const file = path.join(folder, `frame-${`${this.#frames.length}`.padStart(6, '0')}.png`)
      const atMs = performance.now()
      await writeFile(file, picture)
      this.#frames.push({ file, atMs })
    }
    return folder
  }
}

/** The list that ffmpeg reads. It only heeds how long the last one lasts when that comes once more. */
export function cut(frames: readonly { readonly file: string; readonly atMs: number }[]) {
  const lengths = frames.map(({ atMs }, index) => {
    const next = frames[index + 1]
    return Math.min(longest, Math.max(shortest, next ? (next.atMs - atMs) / 1000 : last))
  })
  const lines = frames.map(({ file }) => `file '${file.replaceAll("'", String.raw`'\''`)}'`)
  const timed = lines.flatMap((line, index) => [line, `duration ${lengths[index]!.toFixed(4)}`])
  return {
    list: `${['ffconcat version 1.0', ...timed, lines.at(-1)].join('\n')}\n`,
    seconds: lengths.reduce((sum, length) => sum + length, 0),
  }
}
