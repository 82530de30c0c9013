import type { ToolDefinition } from '../contract/plugin.ts'
import { editTool } from './edit.ts'
import type { FileChanges } from './file-access.ts'
import { globTool } from './glob.ts'
import { grepTool, type SearchNeeds } from './grep.ts'
import { patchTool } from './patch.ts'
import { readTool } from './read.ts'
import { writeTool } from './write.ts'

/** The built-in tools that work with files and with nothing else. */
export const fileTools = (needs: FileChanges & SearchNeeds): readonly ToolDefinition[] =>
  [readTool, writeTool, editTool, patchTool, globTool, grepTool].map((tool) => tool(needs))
