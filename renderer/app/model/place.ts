import { Option, Schema } from 'effect'

/**
 * Where the person was in this window, for when the page is loaded again. `conversationId` is empty in a new chat, `turnId`
 * unless a turn runs that the person has begun in this window.
 */
const Place = Schema.Struct({ conversationId: Schema.String, turnId: Schema.String })
export interface Place extends Schema.Schema.Type<typeof Place> {}

const KEY = 'vx.page.place.v1'

export function readPlace(): Place | null {
  try {
    const decode = Schema.decodeUnknownOption(Schema.fromJsonString(Place))
    return Option.getOrNull(decode(sessionStorage.getItem(KEY)))
  } catch {
    return null
  }
}

export function rememberPlace(place: Place): void {
  try {
    sessionStorage.setItem(KEY, JSON.stringify(place))
  } catch {
    // It is only lost when the page is loaded again.
  }
}
