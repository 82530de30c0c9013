/**
 * Why a prompt isn't answered, where its person has to choose something. The first line of the failure; on the next stands
 * what was found. Pages show both as they are.
 */

/** What a model on this computer has been told goes to no other by itself. */
export const modelIsAway = 'The model is away. Choose another one below, or "Retry".'

/** The chat's folder isn't on this computer, or nobody has opened it here. */
export const folderIsAway = 'Choose below where this chat works.'

export const isTurnRefusal = (failure: string): boolean =>
  [modelIsAway, folderIsAway].some((reason) => failure.startsWith(reason))
