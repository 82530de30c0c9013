import { createHash } from 'node:crypto'

/** What the template inside a model file says about the model. */
export interface ChatTemplateSignals {
  readonly present: boolean
  readonly sha256: string | null
  readonly supportsTools: boolean
  /** `enable_thinking` can be switched; `always` thinks each time; `tags` only knows thoughts of the past. */
  readonly thinkingMode: 'none' | 'enable_thinking' | 'always' | 'tags'
}

export function analyzeChatTemplate(template: string | null | undefined): ChatTemplateSignals {
  if (!template) return { present: false, sha256: null, supportsTools: false, thinkingMode: 'none' }
  return {
    present: true,
    sha256: createHash('sha256').update(template).digest('hex'),
    supportsTools: /<tool_call>|tool_calls|\btools\b/.test(template),
    thinkingMode: thinkingMode(template),
  }
}

function thinkingMode(template: string): ChatTemplateSignals['thinkingMode'] {
  if (template.includes('enable_thinking')) return 'enable_thinking'
  if (!/<think>|<\|thought\|>/.test(template)) return 'none'
  const opens =
    /add_generation_prompt[\s\S]{0,400}?(<think>|<\|thought\|>)|generation_prompt[\s\S]{0,240}?(<think>|<\|thought\|>)/
  return opens.test(template) ? 'always' : 'tags'
}
