import { expect, onTestFinished, test } from 'vitest'
import { OffThreadArtifactRewriter } from './artifact-rewriter.ts'

test('a document that takes too long keeps no other back', async () => {
  const rewriter = new OffThreadArtifactRewriter()
  onTestFinished(() => rewriter.dispose())
  const rewrite = (rawSource: string, limitMs?: number) =>
    rewriter.rewrite({ kind: 'html', title: '', cspMeta: '', rawSource }, limitMs)
  const endless = rewrite('<iframe '.repeat(3_000_000), 200)
  const other = rewrite('<p>Hello</p>', 20_000)
  await expect(endless).rejects.toThrow('timed out after 200 ms')
  expect(await other).toContain('<p>Hello</p>')
})
