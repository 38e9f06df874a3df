import { type Message, type NamedIds, normalizeSubject, threadSubjectKey } from '../joinRules.ts'

/** A mail row as the build reads it, with its headers as lists. */
export interface Row extends NamedIds {
  pid: number
  uid: number
  date: number
  messageId: string
  mailboxId: string
  subject: string | null
  from: string | null
  to: string | null
  cc: string | null
}

/** One message with all its folder copies, and its place in a tree. */
export class Container implements Message {
  /** The Message-ID; a made-up one is followed by "#" and the pid, since different mails may share it. */
  readonly id: string
  /** The copy that the tree names. */
  readonly first: Row
  readonly mails: Row[]
  readonly children: Container[] = []
  parent: Container | null = null
  isReport = false
  /** It answers a mail of the account under another subject, and so starts a conversation of its own. */
  isTopicStart = false
  #normalizedSubject: string | undefined
  #subjectKey: string | undefined

  constructor(id: string, first: Row) {
    this.id = id
    this.first = first
    this.mails = [first]
  }

  get normalizedSubject(): string {
    this.#normalizedSubject ??= normalizeSubject(this.first.subject)
    return this.#normalizedSubject
  }

  get subjectKey(): string {
    this.#subjectKey ??= threadSubjectKey(this.first.subject)
    return this.#subjectKey
  }

  /** Refuses a link that would close a loop, and one to a container that is above this one already. */
  linkBelow(parent: Container): boolean {
    if (parent === this || this.#liesBelow(parent)) return false
    if (this.children.length > 0 && parent.#liesBelow(this)) return false
    this.parent?.children.splice(this.parent.children.indexOf(this), 1)
    this.parent = parent
    parent.children.push(this)
    return true
  }

  #liesBelow(other: Container): boolean {
    for (let above = this.parent; above; above = above.parent) if (above === other) return true
    return false
  }

  /** Itself and all below it, breadth first. */
  tree(): Container[] {
    const containers: Container[] = [this]
    for (const container of containers) for (const child of container.children) containers.push(child)
    return containers
  }

  rowsOfTree(): Row[] {
    return this.tree().flatMap(container => container.mails)
  }
}

/** Tells the watchdog that the build is moving, and in which step. */
export type Tick = (step: number) => void
