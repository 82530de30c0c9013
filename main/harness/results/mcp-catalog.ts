/*
 * Writes one folder for each namespace, with its metadata, its instructions if there are any, and
 * a JSON file for each tool. Namespaces are written side by side, the tools of one in turn.
 */
import { mkdir, rm, writeFile } from 'node:fs/promises'
import path from 'node:path'
import { safePathSegment } from '../../base/files/path-segment.ts'
import type { ProjectedNamespace } from '../../tools/dynamic-tools.ts'

/**
 * Describes the tools behind the gateway in files, which an agent reads instead of having them all in its prompt. Replaces
 * what the folder told before.
 */
export async function writeMcpCatalogFiles(folder: string, namespaces: readonly ProjectedNamespace[]): Promise<void> {
  // Has to end before the first write, or it could delete new files. `force` lets a folder that
  // doesn't exist yet pass.
  await rm(folder, { recursive: true, force: true })
  await Promise.all(
    namespaces.map(async ({ namespace, source, description, instructions, tools }) => {
      const place = path.join(folder, safePathSegment(namespace, 'mcp'))
      // Also creates the folders above it, which the removal took away. Only the owner may enter.
      await mkdir(path.join(place, 'tools'), { recursive: true, mode: 0o700 })
      await writeJson(path.join(place, 'SERVER_METADATA.json'), {
        namespace,
        source,
        description,
        toolCount: tools.length,
      })
      const text = instructions.trim()
      if (text) await write(path.join(place, 'INSTRUCTIONS.md'), text)
      for (const { name, description, jsonSchema } of tools) {
        // The file name may differ from the tool's name, so the true one stands inside the file.
        const file = path.join(place, 'tools', `${safePathSegment(name, 'tool')}.json`)
        await writeJson(file, { namespace, name, description, inputSchema: jsonSchema })
      }
    }),
  )
}

const writeJson = (file: string, value: object) => write(file, JSON.stringify(value, null, 2))

const write = (file: string, text: string) => writeFile(file, `${text}\n`, { mode: 0o600 })
