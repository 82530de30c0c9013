/*
 * Checks the advice made from a server's last words, and the progress read from its log lines.
 */
import { expect, test } from 'vitest'
import { diagnoseQwen4StartupFailure } from './startup-failure.ts'
import { parseRepackProgress } from './startup-status.ts'

/**
 * Has the form that `diagnoseQwen4StartupFailure` takes apart: how the process ended, the heading,
 * then the log.
 */
const ended = (...log: string[]) =>
  ['quorlix-qwen4-serve failed during startup (exited with code=1, signal=none).', 'Last log lines:', ...log].join('\n')

// Several rows depend on an order. The first contains the sign of the general GPU memory rule too,
// yet expects the two exact figures. The row with `"phase":"error"` would give the status line as
// the cause if such lines weren't dropped first. `replace` changes the signal in the opening line,
// not in the log. The last two rows have no log at all.
test.for([
  [
    ended(
      '[quorlix-qwen4-cuda] loaded kernels',
      'quorlix-qwen4-serve: failed to open session: insufficient GPU VRAM: need >= 24576 MB, free 16384 MB',
      'CUDA_ERROR_OUT_OF_MEMORY',
    ),
    'Not enough free GPU VRAM to load Agent Tavik weights (16,384 MB free, need at least 24,576 MB).',
  ],
  [
    ended('cuMemAlloc of 12 GB failed'),
    'GPU ran out of memory while loading Agent Tavik weights (cuMemAlloc of 12 GB failed).',
  ],
  [
    ended('quorlix-qwen4-serve: failed to open session: /m/notes.gguf is not a valid GGUF model'),
    'Agent Tavik local weights could not be loaded (/m/notes.gguf is not a valid GGUF model).',
  ],
  [
    ended(
      "quorlix-qwen4-serve: failed to open session: a.gguf: tensor 'output.weight' data is not within the file bounds",
    ),
    'The model file is incomplete',
  ],
  [
    ended("quorlix-qwen4-serve: failed to open session: a.gguf: unknown model architecture: 'llama9'"),
    "The program can't run this kind of model",
  ],
  [
    ended('Error: libcuda.so.1 was not found'),
    'GPU driver failed to initialize for Agent Tavik (Error: libcuda.so.1 was not found).',
  ],
  [
    ended('Error: listen EADDRINUSE 127.0.0.1:8093'),
    'Local Agent Tavik server could not bind port (Error: listen EADDRINUSE 127.0.0.1:8093).',
  ],
  [
    ended('quorlix-qwen4-serve: failed to open session: missing packages'),
    'The model server is missing. Start the program again',
  ],
  [
    ended('[quorlix-qwen4-status] {"phase":"error"}', 'quorlix-qwen4-serve: failed to open session: missing key.'),
    'Agent Tavik local runtime failed to start: missing key.',
  ],
  [
    ended('[quorlix-qwen4-status] {"phase":"Loading model","detail":"35%"}').replace('none', 'SIGKILL'),
    'Too little memory for this model: ',
  ],
  [
    ended(
      'quorlix-qwen4-serve: failed to open session: a.gguf failed to load: insufficient memory (attempted 36936 MB)',
    ),
    'Too little memory for this model: import a smaller one\n',
  ],
  [' quorlix-qwen4-serve did not become healthy. ', 'quorlix-qwen4-serve did not become healthy.'],
  ['', 'Agent Tavik local runtime failed to start.'],
] as const)('the last words of a server become advice: %#', ([message, advice]) => {
  // Only the beginning is compared, so the hints that follow may be reworded freely.
  expect(diagnoseQwen4StartupFailure(message).startsWith(advice)).toBe(true)
})

// 5120 of 16384 is 31.25%, shown as 31%. A percentage of 140 is held at 100, and a detail without
// figures is shown as it is.
test.for([
  [
    '{"phase":"repack","repack_done_mb":5120,"repack_total_mb":16384}',
    '31% (5120 / 16384 MiB · cached in ~/.vantrel/cache/quorlix)',
  ],
  ['{"phase":"repack","repack_pct":140}', '100% · caching Q4 trunk repack'],
  ['{"phase":"repack","detail":"almost"}', 'almost'],
] as const)('progress is read from the log: %#', ([status, detail]) => {
  // The time in front shows that the mark needn't open the line.
  const line = `12:00 [quorlix-qwen4-status] ${status}`
  expect(parseRepackProgress(line)).toEqual({ phase: 'Repacking 16 GB Q4 trunk…', detail })
  // Without its last brace the JSON is broken, which has to give null and not throw.
  expect(parseRepackProgress(line.slice(0, -1))).toBeNull()
})
