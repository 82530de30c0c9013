import type { DesktopRuntime } from './desktop-runtime.ts'

type Host = Pick<DesktopRuntime, 'chatStates' | 'engine' | 'prompts' | 'typedCommands'>

/** Nobody sees any more what an archived conversation does, nor could stop it. */
export async function stopWork(host: Host, conversationId: string): Promise<void> {
  const { chatStates, engine, prompts, typedCommands } = host
  prompts.cancel(conversationId)
  typedCommands.interrupt(conversationId)
  // The agent first: else the end of its subagents would wake it.
  await engine.interrupt(conversationId)
  await Promise.all(chatStates.subagentsOf(conversationId).map((id) => engine.stopSubagent(id)))
}
