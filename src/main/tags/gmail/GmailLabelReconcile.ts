interface LabelReconcileInput {
  /** The tags that the mail's labels stand for. */
  desiredIds: ReadonlySet<number>
  currentIds: ReadonlySet<number>
  /** The app changed the assignment a moment ago. */
  recent(tagId: number): boolean
  /** No keyword on the message carries the tag. */
  mayDelete(tagId: number): boolean
  writesLabels: boolean
  labelSeen(tagId: number): boolean
}

interface LabelReconcilePlan {
  add: number[]
  /** To be dropped here; the server has neither label nor keyword. */
  remove: number[]
  /** The label was taken off in Gmail; the keyword must leave the server too. */
  takeOff: number[]
  /** Look at the mail again once the recent write has passed. */
  heldBack: boolean
}

/**
 * Gmail's labels and keywords do not mirror each other, and a tag set as a keyword alone looks removed in the
 * label list. So a tag goes only when neither carries it, or when its label was on the mail before.
 */
export function planLabelReconcile(input: LabelReconcileInput): LabelReconcilePlan {
  const plan: LabelReconcilePlan = { add: [], remove: [], takeOff: [], heldBack: false }
  const change = (list: number[], tagId: number) => {
    if (input.recent(tagId)) plan.heldBack = true
    else list.push(tagId)
  }
  for (const tagId of input.desiredIds) {
    if (!input.currentIds.has(tagId)) change(plan.add, tagId)
  }
  for (const tagId of input.currentIds) {
    if (input.desiredIds.has(tagId)) continue
    if (input.mayDelete(tagId)) change(plan.remove, tagId)
    else if (input.writesLabels && input.labelSeen(tagId)) change(plan.takeOff, tagId)
  }
  return plan
}
