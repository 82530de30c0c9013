import { unreadable } from './failure.ts'

/** In characters. What goes on for longer without an end is no event, and would fill the memory. */
const longestLine = 2_000_000

/**
 * Reads a stream of server-sent events piece by piece, cut anywhere, and hands on the data of each event. Names, ids and
 * comments are skipped, and so is an event that the stream's end cuts off.
 * Throws when a line doesn't end.
 */
export function eventReader(receive: (data: string) => void): (text: string) => void {
  let begun = '' // a line whose end hasn't arrived
  let data: string | undefined

  function take(line: string) {
    if (line === '') {
      if (data !== undefined) receive(data)
      data = undefined
    } else if (line.startsWith('data:')) {
      const value = line.slice(line[5] === ' ' ? 6 : 5)
      data = data === undefined ? value : `${data}\n${value}`
    }
  }

  return (text) => {
    let start = 0
    for (let end = text.indexOf('\n'); end >= 0; end = text.indexOf('\n', start)) {
      const line = begun + text.slice(start, end)
      begun = ''
      start = end + 1
      take(line.endsWith('\r') ? line.slice(0, -1) : line)
    }
    begun += text.slice(start)
    if (begun.length > longestLine) throw unreadable(begun)
  }
}
