import { attempt } from './attempt.ts'

/**
 * For buttons that move their row a step: another row has come under the pointer by the second of several quick clicks,
 * which all mean the first. The steps follow one another.
 */
export function useStepwiseMoves<Id, Rest extends unknown[]>(move: (id: Id, ...rest: Rest) => unknown) {
  let meant: Id
  let moving = Promise.resolve()
  return ({ detail: clicks }: MouseEvent, clicked: Id, ...rest: Rest): void => {
    if (clicks < 2) meant = clicked
    const id = meant
    moving = moving.then(() => attempt(() => move(id, ...rest)))
  }
}
