/*
 * Lists, saves and removes templates with functions that the text library builds.
 */
import { Template } from '#main/foundation/records/Template.ts'
import { textLibrary } from './textLibrary.ts'

export const { findAll, upsert, toggleFavorite, remove, removeAll } = textLibrary(
  'template',
  Template.fromDbRow,
)
