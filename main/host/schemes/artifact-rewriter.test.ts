import { expect, onTestFinished, test, vi } from 'vitest'
import { OffThreadArtifactRewriter } from './artifact-rewriter.ts'

test('a document that takes too long keeps no other back', async () => {
  // A quick machine may be through with it in time.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
  const rewriter = new OffThreadArtifactRewriter()
  onTestFinished(() => {
    vi.useRealTimers()
    rewriter.dispose()
  })
  const rewrite = (rawSource: string, limitMs?: number) =>
    rewriter.rewrite({ kind: 'html', title: '', cspMeta: '', rawSource }, limitMs)
  const endless = rewrite('<iframe '.repeat(3_000_000), 200)
  const other = rewrite('<p>Hello</p>', 20_000)
  vi.advanceTimersByTime(200)
  await expect(endless).rejects.toThrow('timed out after 200 ms')
  expect(await other).toContain('<p>Hello</p>')
})
