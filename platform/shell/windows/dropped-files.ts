import type { Session } from '../browser/pipe.ts'

/** The paths of the files that the user dropped, pasted or chose last, by the names that the page half looks them up. */
export async function findDroppedPaths(
  { session, contextId }: { session: Session; contextId: string },
  names: string[],
): Promise<Record<string, string>> {
  const paths: Record<string, string> = {}
  await Promise.all(
    names.map(async (name, index) => {
      const file = { expression: `vxFiles[${index}]`, uniqueContextId: contextId, objectGroup: 'files' }
      const { objectId } = (await session.send('Runtime.evaluate', file)).result
      if (objectId) paths[name] = (await session.send('DOM.getFileInfo', { objectId })).path
    }),
  )
  session.tell('Runtime.releaseObjectGroup', { objectGroup: 'files' })
  return paths
}
