/*
 * Answers the requests that list, save, delete and mark aliases, signatures, snippets and
 * templates by handing each one to the DAO of its kind. The handlers ignore the event, keep no
 * state of their own and return whatever the DAO returns. `composeSubsystem` spreads this table
 * into its own requests.
 */
import * as aliases from '#main/localCopy/accounts/MailAccountAliasDAO.ts'
import type { Handlers } from '#main/runtime/requests.ts'
import * as signatures from './SignatureDAO.ts'
import * as snippets from './SnippetDAO.ts'
import * as templates from './TemplateDAO.ts'

/**
 * `satisfies` checks the table against `Handlers` yet keeps its exact keys in the type. For
 * aliases only a real number narrows the list: 3 gives those of account 3, while '3' or undefined
 * gives all. A `signature_id` left undefined reaches the DAO as null, but 0 stays 0.
 */
export const libraryRequests = {
  'list-aliases': (_event, accountId) =>
    typeof accountId === 'number' ? aliases.listByAccount(accountId) : aliases.listAll(),
  'create-or-update-alias': (_event, alias) => aliases.createOrUpdate(alias),
  'delete-alias': (_event, id) => aliases.remove(id),

  'list-signatures': () => signatures.findAll(),
  'create-or-update-signature': (_event, signature) => signatures.upsert(signature),
  'delete-signature': (_event, id) => signatures.remove(id),
  'set-default-signature-for-mailaccount': (_event, { mail_account_id, signature_id }) =>
    signatures.setDefaultSignatureForMailAccount(mail_account_id, signature_id ?? null),
  'signatures:delete-all': () => signatures.removeAll(),

  'list-snippets': () => snippets.findAll(),
  'create-or-update-snippet': (_event, snippet) => snippets.upsert(snippet),
  'delete-snippet': (_event, id) => snippets.remove(id),
  'toggle-favorite-snippet': (_event, id) => snippets.toggleFavorite(id),
  'find-snippet-by-trigger': (_event, keyword) => snippets.findByTrigger(keyword),
  'snippets:delete-all': () => snippets.removeAll(),

  'list-templates': () => templates.findAll(),
  'create-or-update-template': (_event, template) => templates.upsert(template),
  'delete-template': (_event, id) => templates.remove(id),
  'toggle-favorite-template': (_event, id) => templates.toggleFavorite(id),
  'templates:delete-all': () => templates.removeAll(),
} satisfies Handlers
