import type { ToolDefinition } from '../contract/plugin.ts'
import type { EngineParts } from '../parts.ts'
import { editTool } from './edit.ts'
import type { FileAccess } from './file-access.ts'
import { globTool } from './glob.ts'
import { grepTool } from './grep.ts'
import { patchTool } from './patch.ts'
import { readTool } from './read.ts'
import { writeTool } from './write.ts'

/** The built-in tools that work with files and with nothing else. */
export const fileTools = (needs: FileAccess & Pick<EngineParts, 'files'>): readonly ToolDefinition[] =>
  [readTool, writeTool, editTool, patchTool, globTool, grepTool].map((tool) => tool(needs))
