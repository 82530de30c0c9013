/** What the assistant can do. It's told before the tools themselves are loaded. */
export const voiceToolNames = [
  'list_projects',
  'get_project_workspace',
  'spawn_project_thread',
  'message_project_coordinator',
  'create_project',
  'list_recent_conversations',
  'read_conversation',
  'start_coding_chat',
  'inspect_local_workspace',
  'get_running_work',
  'open_view',
] as const
