/*
 * Turns one page into Markdown on a worker thread and posts the result once.
 */
import { parentPort, workerData } from 'node:worker_threads'
import { htmlToMarkdown } from './html-to-markdown.ts'

/** What `read-html.ts` starts. */
const { html, address } = workerData as { readonly html: string; readonly address: string }
parentPort?.postMessage(htmlToMarkdown(html, address))
