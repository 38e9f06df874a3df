/**
 * Cuts off what a mail's styles move above its upper edge, where the words of others stand: the headers on paper, or what
 * the user wrote above a quote. At its other edges nothing is lost, since text may run out of a box of fixed height.
 */
export const CLIP_ABOVE = 'inset(0px -9999px -999999px)'
