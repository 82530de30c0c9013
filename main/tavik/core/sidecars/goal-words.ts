const shortestWord = 4
const commonWords = new Set(
  'the and for into from with that this how our app pull push main find fix make previous version under'.split(' '),
)

/** Words of a goal that say what it is about. */
export function goalKeywords(goal: string): ReadonlySet<string> {
  const words = goal
    .toLowerCase()
    .split(/[^a-z0-9_./-]+/)
    .map((word) => word.replace(/(?<![./-])[./-]+$/, '')) // the end of a sentence
  return new Set(words.filter((word) => word.length >= shortestWord && !commonWords.has(word)))
}

/** Source files that a goal names. */
export function goalFileNames(goal: string): readonly string[] {
  const words = goal.match(/[\w.-]+/g) ?? []
  return [...new Set(words.flatMap((word) => sourceFile.exec(word)?.[1] ?? []))]
}

const sourceFile = /^\W*(\w.*\.(?:tsx|ts|vesk|swift|rs|py|css|html))\b/

/** Whether a file or command has to do with the goal. */
export function goalMentionsTarget(goal: string, target: string): boolean {
  const aim = target.trim().toLowerCase()
  if (!aim) return false
  return (
    goalFileNames(goal).some((file) => aim.includes(file.toLowerCase())) ||
    goalKeywords(goal)
      .values()
      .some((word) => aim.includes(word))
  )
}
