/** What a request is made of, in estimated tokens. */
export interface PromptTokenBreakdown {
  readonly categories: Readonly<
    Record<
      'system_prompt' | 'tools' | 'rules' | 'skills' | 'mcp' | 'subagents' | 'summarized_conversation' | 'conversation',
      number
    >
  >
  readonly totalTokens: number
}
