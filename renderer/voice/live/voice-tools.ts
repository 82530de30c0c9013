/*
 * Joins the project and chat tools into one list, which serves both the declarations and the
 * lookup by name. An unknown name or a thrown error becomes a failed result, so the caller gets an
 * answer either way.
 */
import { Effect } from 'effect'
import { messageOf } from '#shared/text/message-of.ts'
import type { AppModel } from '../../app/model/app-model.ts'
import { chatTools } from './chat-tools.ts'
import { projectTools } from './project-tools.ts'
import type { VoiceToolCall } from './protocol.ts'
import { type BegunChats, failed, type VoiceToolResult } from './tool.ts'

const tools = [...projectTools, ...chatTools]

/** What the service is told of them. */
export const toolDeclarations = tools.map(({ run: _, ...declaration }) => declaration)

/** A failure is an answer too. */
export const runVoiceTool = (
  { args, name }: VoiceToolCall,
  model: AppModel,
  begun: BegunChats,
): Effect.Effect<VoiceToolResult> =>
  Effect.suspend(() => {
    // Being inside `suspend`, a throw from `run` becomes a defect that `catchDefect` can still
    // answer.
    const tool = tools.find((known) => known.name === name)
    const result = tool ? tool.run(args, model, begun) : failed(name, `Unknown tool “${name}”.`)
    return Effect.isEffect(result) ? result : Effect.succeed(result)
  }).pipe(Effect.catchDefect((defect) => Effect.succeed(failed(name, messageOf(defect)))))
