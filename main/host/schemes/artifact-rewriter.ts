import { Worker } from 'node:worker_threads'
import { DesignTokens } from '#shared/theme/darklit.ts'
import { type ArtifactFrame, type ArtifactSource, artifactFunctions } from './artifact-document.ts'
import { lockScript } from './lock-script.ts'
import { themeStyleBlock } from './themed-document.ts'

const defaultLimit = 5000
const shortestLimit = 200

/** Answers each request with the document, or with what went wrong. */
export const artifactRewriterScript = `
  const { parentPort, workerData } = require('node:worker_threads')
  ${artifactFunctions}
  parentPort.on('message', ({ id, ...source }) => {
    try {
      parentPort.postMessage({ id, ok: true, html: rewritePayload(source, workerData) })
    } catch (error) {
      parentPort.postMessage({ id, ok: false, error: error.message })
    }
  })`

interface Reply {
  id: number
  ok: boolean
  html?: string
  error?: string
}

interface Pending extends PromiseWithResolvers<string> {
  readonly source: ArtifactSource
}

/** Makes documents of artifacts beside the main thread, so that a large one holds up no window. */
export class OffThreadArtifactRewriter {
  readonly #pending = new Map<number, Pending>()
  #worker: Worker | null = null
  #lastId = 0

  async rewrite(source: ArtifactSource, limitMs = defaultLimit): Promise<string> {
    const id = ++this.#lastId
    const limit = Math.max(shortestLimit, limitMs)
    const pending = { source, ...Promise.withResolvers<string>() }
    const timer = setTimeout(() => {
      pending.reject(new Error(`Artifact off-thread rewrite timed out after ${limit} ms.`))
      this.#pending.delete(id)
      this.#startAnew()
    }, limit)
    this.#pending.set(id, pending)
    this.#send(id, source)
    try {
      return await pending.promise
    } finally {
      clearTimeout(timer)
      this.#pending.delete(id)
    }
  }

  dispose(): void {
    const worker = this.#worker
    this.#fail(new Error('OffThreadArtifactRewriter disposed.'))
    void worker?.terminate()
  }

  #send(id: number, source: ArtifactSource): void {
    this.#worker ??= this.#startWorker()
    this.#worker.postMessage({ id, ...source })
  }

  /** One document can keep the worker busy without end, and the others would wait behind it. */
  #startAnew(): void {
    void this.#worker?.terminate()
    this.#worker = null
    for (const [id, { source }] of this.#pending) this.#send(id, source)
  }

  #startWorker(): Worker {
    const worker = new Worker(artifactRewriterScript, { eval: true, workerData: frame })
    worker.on('message', ({ id, ok, html, error }: Reply) => {
      const pending = this.#pending.get(id)
      if (ok && html !== undefined) pending?.resolve(html)
      else pending?.reject(new Error(error || 'Artifact HTML rewrite failed.'))
    })
    worker.on('error', (error) => {
      if (this.#worker === worker) this.#fail(error)
    })
    worker.on('exit', () => {
      if (this.#worker === worker) this.#worker = null
    })
    worker.unref() // only now: listening has made the process wait for it
    return worker
  }

  /** The next rewrite starts a new worker. */
  #fail(error: Error): void {
    this.#worker = null
    for (const { reject } of this.#pending.values()) reject(error)
  }
}

const frame: ArtifactFrame = {
  lockScript,
  backdrop: `<style id="vx-frame-backdrop">html{overscroll-behavior:none;background:${DesignTokens.void}}</style>`,
  baseStyle: themeStyleBlock(),
  chromeStyle: themeStyleBlock({ fixedViewport: true }),
  colors: DesignTokens,
}
