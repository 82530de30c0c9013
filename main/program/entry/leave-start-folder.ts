import { existsSync } from 'node:fs'
import { homedir } from 'node:os'
import path from 'node:path'
import { logNonFatalError } from '#shared/text/non-fatal.ts'

/** Of the variables that people give this program, those that name a file or folder. */
const namesPlace = /^((VX|VANTREL|QWEN4)_.*_(PATH|DIR|BIN|FILE)|VANTREL_HOME|NODE_EXTRA_CA_CERTS)$/

/**
 * Whoever deletes the folder in which they have started the program would take it from all threads and servers that start
 * later, and none can begin without one. To be called once the command line was read.
 */
export function leaveStartFolder(): void {
  Object.assign(process.env, placesFromHere(process.env))
  try {
    process.chdir(homedir())
  } catch (error) {
    logNonFatalError('desktop/main', error, 'leave-start-folder')
  }
}

/** What is named by its way from this folder, by its whole path. Some variables may also hold another word. */
export const placesFromHere = (env: NodeJS.ProcessEnv): Record<string, string> =>
  Object.fromEntries(
    Object.entries(env).flatMap(([name, place = '']) =>
      namesPlace.test(name) && !path.isAbsolute(place) && existsSync(place) ? [[name, path.resolve(place)]] : [],
    ),
  )
