const wholeSection = /(?:^|\n)# Code Mode\n[\s\S]*$/
const worktreeAdvice = /\n*When you create a worktree outside the current working directory[^\n]*`execute`[^\n]*/g

/**
 * The engine tells the model how to write scripts for its tool `execute`. With tools behind the gateway nobody can call
 * that one, so the system prompt does without.
 */
export function stripCodeModeSection<Part extends { readonly text?: string }>(system: readonly Part[]): Part[] {
  return system.map((part) => {
    const text = part.text?.replace(wholeSection, '').replace(worktreeAdvice, '')
    return text === part.text ? part : { ...part, text: text?.trimEnd() }
  })
}
