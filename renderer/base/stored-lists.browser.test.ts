/*
 * Checks stored lists against the browser's own localStorage, then the two functions that reorder
 * a list of models in memory.
 */
import { expect, test } from 'vitest'
import { pushRecentModel, readStoredStringList, toggleFavoriteModel, writeStoredStringList } from './stored-lists.ts'

test('a stored list comes back clean, and anything else as an empty one', () => {
  const readFrom = (stored: string) => {
    localStorage.setItem('list', stored)
    return readStoredStringList('list')
  }
  // Ids are trimmed before duplicates go, so " a " and "a" become one.
  expect(readFrom('[" a ","a",1,"","b"]')).toEqual(['a', 'b'])
  expect(['{"a":1}', 'a, b', ''].map(readFrom)).toEqual([[], [], []])
  writeStoredStringList('list', ['c'])
  expect(readStoredStringList('list')).toEqual(['c'])
})

test('recent models move to the front, favourites come and go', () => {
  expect(pushRecentModel(['a', 'b', 'm', 'c'], ' m ')).toEqual(['m', 'a', 'b', 'c'])
  // Four are kept, so the fifth, d, falls off the end.
  expect(pushRecentModel(['a', 'b', 'c', 'd'], 'm')).toEqual(['m', 'a', 'b', 'c'])
  expect(toggleFavoriteModel(['a', 'b'], 'b')).toEqual(['a'])
  expect(toggleFavoriteModel(['a'], 'b')).toEqual(['b', 'a'])
  const list = ['a']
  // A blank id changes nothing.
  expect([pushRecentModel(list, ' '), toggleFavoriteModel(list, '')]).toEqual([list, list])
})
