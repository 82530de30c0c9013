/*
 * Shows code in a `pre`, with a header if a language is named and a copy button unless it is
 * turned off. With a tokenizer, `Lines` breaks the code into coloured spans; the button copies
 * `code` itself either way.
 */
import { memo } from '#platform/page/index.ts'
import { CopyButton } from '../primitives/copy-button.tsx'
import { type CodeTokenizer, tokenizeCode } from './tokenize.ts'

export interface CodeBlockProps {
  readonly code: string
  /** Stands above the code. */
  readonly language?: string
  readonly showCopyButton?: boolean
  /** Colours the code, which is plain without it. */
  readonly tokenizer?: CodeTokenizer
  /** Tells the copy buttons of several blocks apart. */
  readonly keyPrefix?: string
  /**
   * Added after the block's own class, not in place of it.
   */
  readonly className?: string
  readonly testId?: string
}

/** A sample of code to read and to copy. */
export const CodeBlock = memo((props: CodeBlockProps) => {
  const { code, language, showCopyButton = true, tokenizer, keyPrefix = 'codeblock', className, testId } = props
  // Built once and placed in the header or, without a language, floating over the code. When it is
  // `false`, the floating wrapper is left out too.
  const copy = showCopyButton && (
    <CopyButton key={`${keyPrefix}-copy`} copyValue={code} size="2xs" uniform ariaLabel="Copy code" />
  )
  return (
    <div class={className ? `vx-codeblock ${className}` : 'vx-codeblock'} data-testid={testId}>
      {language ? (
        <div class="vx-codeblock-header">
          <span>{language}</span>
          {copy}
        </div>
      ) : (
        copy && <div class="vx-codeblock-copy-floating">{copy}</div>
      )}
      <pre class="vx-codeblock-pre">
        <code>{tokenizer ? <Lines code={code} language={language} tokenizer={tokenizer} /> : code}</code>
      </pre>
    </div>
  )
})

/**
 * Line breaks go between the lines and not after them: two lines get one break. Plain tokens stay
 * bare text, and other kinds get a span with a class named after the kind.
 */
const Lines = ({ code, language = '', tokenizer }: { code: string; language?: string; tokenizer: CodeTokenizer }) => (
  <>
    {tokenizeCode(code, language, tokenizer).map((tokens, index) => (
      <>
        {index > 0 && '\n'}
        <span>
          {tokens.map(({ kind, text }) =>
            kind === 'plain' ? text : <span class={`vx-code-tok vx-code-tok-${kind}`}>{text}</span>,
          )}
        </span>
      </>
    ))}
  </>
)
