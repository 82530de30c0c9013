import { readFile } from 'node:fs/promises'
import path from 'node:path'
import { pathToFileURL } from 'node:url'
import type { AgentTraits } from '../../../acp/initialize.ts'
import type { AcpContentBlock } from '../../../acp/schema/v1.ts'

/** What an agent is told: the files first, then the text. Rejects when a file can't be read. */
export async function buildAcpPromptBlocks(
  text: string,
  files: readonly string[],
  agent: Pick<AgentTraits, 'supports'>,
): Promise<AcpContentBlock[]> {
  const blocks = await Promise.all(files.map((file) => fileBlock(path.resolve(file), agent)))
  return [...blocks, { type: 'text', text }]
}

async function fileBlock(file: string, { supports }: Pick<AgentTraits, 'supports'>): Promise<AcpContentBlock> {
  const uri = pathToFileURL(file).href
  const imageType = imageTypes[path.extname(file).toLowerCase()]
  if (imageType && supports('prompt.image')) {
    return { type: 'image', mimeType: imageType, data: await readFile(file, 'base64') }
  }
  // The agent works on this computer and can look for itself.
  if (imageType) return { type: 'resource_link', name: path.basename(file), uri }
  const text = await readFile(file, 'utf8')
  if (supports('prompt.embeddedContext')) return { type: 'resource', resource: { uri, mimeType: 'text/plain', text } }
  return { type: 'text', text: `<file_context uri="${uri}">\n${text}\n</file_context>` }
}

const imageTypes: Readonly<Record<string, string>> = {
  '.png': 'image/png',
  '.jpg': 'image/jpeg',
  '.jpeg': 'image/jpeg',
  '.webp': 'image/webp',
  '.gif': 'image/gif',
}
