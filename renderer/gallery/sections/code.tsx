/*
 * Shows code blocks with different tokenizers, and one file diff, all from fixed text. The boxes
 * have fixed widths, so long lines meet an edge.
 */
import { CodeBlock } from '../../ui/code/code-block.tsx'
import { FileDiffView } from '../../ui/code/file-diff-view.tsx'
import { defaultCodeTokenizer, tokenizeCodeLine } from '../../ui/code/tokenize.ts'
import { type GallerySection, Specimen } from '../section.tsx'

/**
 * Has slashes inside a string as well as a real comment after it, and a dot both in a property
 * access and in a number, cases that a tokenizer can easily confuse.
 */
const sample = `const reply = await fetch('http://127.0.0.1:8080/v1/models') // all of them
const { data } = await reply.json()
for (const model of data) console.log(model.id, 1.5)`

/**
 * The first character of each line is the diff marker, so indenting this literal would break it.
 * Two context lines and one removed make the 3 old lines; two context and two added make the 4 new
 * ones.
 */
const patch = `@@ -3,3 +3,4 @@ export const limits
 const most = 20
-const least = 1
+/** Below that, nothing is worth the wait. */
+const least = 2
 const usual = 8`

export const section: GallerySection = {
  title: 'Code',
  view: () => (
    <>
      <Specimen name="With language">
        <div style="width:560px">
          <CodeBlock code={sample} language="typescript" tokenizer={{ tokenizeLine: tokenizeCodeLine }} />
        </div>
      </Specimen>
      <Specimen name="Any language">
        <div style="width:420px">
          <CodeBlock code={sample} tokenizer={defaultCodeTokenizer} keyPrefix="any" />
        </div>
      </Specimen>
      <Specimen name="Plain">
        <div style="width:420px">
          <CodeBlock code="curl http://127.0.0.1:8080/v1/models" language="bash" keyPrefix="plain" />
        </div>
      </Specimen>
      <Specimen name="Changes">
        <div style="width:560px">
          <FileDiffView path="src/limits.ts" patch={patch} additions={2} deletions={1} />
        </div>
      </Specimen>
    </>
  ),
}
