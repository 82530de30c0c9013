import { parentPort, workerData } from 'node:worker_threads'
import { unifiedDiff } from './unified-diff.ts'

/** What `file-diff.ts` starts. */
parentPort?.postMessage(unifiedDiff(workerData))
