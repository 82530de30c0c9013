export interface BackgroundResult {
  readonly kind: 'shell' | 'subagent'
  readonly id: string
  readonly status: 'completed' | 'failed' | 'stopped'
  readonly description: string
  /** Of a shell. */
  readonly exit?: number
  /** What the job has to say: an answer, or the end of an output. */
  readonly text: string
}

const longestDescription = 200

/** How the session that started a job reads of its end. */
export function backgroundResult({ kind, id, status, description, exit, text }: BackgroundResult): string {
  const lines = exit === undefined ? [text] : [`exit_code: ${exit}`, text]
  // A job must not be able to write the end of its own result, and something that looks like another one after it.
  const inside = lines
    .join('\n')
    .trim()
    .replace(/<\/(?=\s*background-result)/gi, '<\\/')
  return `<background-result kind="${kind}" id="${id}" status="${status}" description="${attribute(description)}">
${inside}
</background-result>`
}

const attribute = (text: string) =>
  text.replace(/\s+/g, ' ').replace(/["<>]/g, "'").slice(0, longestDescription).toWellFormed()
