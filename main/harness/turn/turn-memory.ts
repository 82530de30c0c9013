import type { ModelMessage } from '#platform/engine/index.ts'
import { sessionState } from '../../base/session-state.ts'
import type { ContextState, FrozenPrefix } from '../core/harness-session.ts'
import { MessageFigures } from './message-figures.ts'
import type { ChosenTools } from './offered-tools.ts'

/** What a session was told at the beginning of its prompt. */
export interface FrozenOpening {
  /** Forgotten with it: a compaction or another folder makes the prompt begin anew. */
  readonly baseline: FrozenPrefix
  readonly told: ContextState
  /** Of the first message; "" for models that read all of it in the system text. */
  opening: string
}

interface Opening {
  readonly checkpoint: string
  readonly contextTokens: number
  readonly messages: readonly ModelMessage[]
}

/** What only the hooks of a turn remember. */
export const turnMemory = sessionState(() => ({
  /** The model was asked already: what a person writes now steers the turn. */
  isUnderWay: false,
  /** Id of the newest answer, and how many this turn has had: also those of which no call was let through. */
  newestAnswer: undefined as string | undefined,
  answers: 0,
  /** Turns that the agent has begun by itself since somebody last spoke to it. */
  ownTurns: 0,
  /** The turn goes on after a person's words have cut its request off. */
  isSteered: false,
  frozen: null as FrozenOpening | null,
  /** Digest of what was kept of the prompt last. */
  keptPrompt: '',
  /** What the chat hasn't been told yet of its repository. */
  repositoryNews: '',
  /** How the conversation begins since the engine has last compacted it. */
  opening: undefined as Opening | undefined,
  /** What the model reaches through the gateway. */
  gateway: undefined as ChosenTools['gateway'],
  /** Edit epochs at which commands and subagents went to work in the background, by their jobs. */
  jobs: new Map<string, number>(),
  /** The turn was told of reached subgoals that it has broken. */
  isToldOfSubgoals: false,
  /** The model may let somebody else look. */
  hasSubagents: false,
  /** Ids of messages whose goals and rules are known. */
  learned: new Set<string>(),
  figures: new MessageFigures(),
}))
