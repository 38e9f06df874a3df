/**
 * Gives a record a list property that links the items to the record whenever a
 * list is assigned, and that still crosses to a page like a plain field.
 */
export function defineLinkedList<T>(record: object, name: string, link: (item: T) => void): void {
  let items: T[] = []
  Object.defineProperty(record, name, {
    enumerable: true,
    configurable: true,
    get: () => items,
    set: (assigned: T[] | null | undefined) => {
      items = assigned ?? []
      items.forEach(link)
    },
  })
}

/** Gives a plain object, such as a record that crossed to a page and back, the getters of its record class. */
export function adopt(item: object, record: { prototype: object }): void {
  Object.setPrototypeOf(item, record.prototype)
}
