import { Schema } from 'effect'

/** What an event of a chat in the cloud tells. */
export const ChatEventKind = Schema.Literals([
  'started',
  'user_message',
  'thinking_delta',
  'text_delta',
  'tool_call',
  'tool_progress',
  'tool_result',
  'approval',
  'usage',
  'completed',
  'failed',
  'cancelled',
  'unknown',
])
export type ChatEventKind = typeof ChatEventKind.Type
