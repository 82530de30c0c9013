import { memo } from '#platform/page/index.ts'
import { commentSyntaxFor, tokenizeCodeLine } from './tokenize.ts'

/** So many lines of code are coloured; a longer text is there to be copied. */
const MOST_COLOURED_LINES = 600

/** In it, "for" is no keyword, and "don't" begins no text. */
const isProse = (language: string) => commentSyntaxFor(language) === 'none'

/** Several lines of code in their colours. Prose, and code of no known language, stays as it is. */
export const CodeText = ({ code, language }: { code: string; language: string | null }) => {
  const lines = code.split('\n')
  if (!language || isProse(language) || lines.length > MOST_COLOURED_LINES) return <>{code}</>
  const Line = /^(?:diff|patch)$/i.test(language) ? ChangedLine : CodeLine
  return (
    <>
      {lines.map((line, index) => (
        <>
          {index > 0 && '\n'}
          <Line text={line} language={language} />
        </>
      ))}
    </>
  )
}

/** One line of a file in its colours. `language` may also be the path of the file. */
export const CodeLine = memo(({ text, language }: { text: string; language: string }) => (
  <>
    {splitProse(text, language).map((part, place) =>
      place % 2 === 0
        ? part
        : tokenizeCodeLine(part, language).map((token, index) =>
            token.kind === 'plain' ? (
              token.text
            ) : (
              <span key={`t-${place}-${index}`} class={`vx-syn-${token.kind}`} data-token={token.kind}>
                {token.text}
              </span>
            ),
          ),
    )}
  </>
))

/** Prose and code by turns. */
function splitProse(line: string, language: string): readonly string[] {
  if (isProse(language)) return [line]
  // Attributes may stand below their tag.
  return /(?:^|\.)(?:html?|xml|svg)$/i.test(language) ? line.split(/(<[^>]*>?|^[^<>]*=["'][^>]*>?)/) : ['', line]
}

const changes: Readonly<Record<string, string>> = { '+': 'added', '-': 'removed', '@': 'comment' }

const ChangedLine = ({ text }: { text: string; language: string }) => (
  <span class={`vx-syn-${changes[text.charAt(0)] ?? 'plain'}`}>{text}</span>
)
