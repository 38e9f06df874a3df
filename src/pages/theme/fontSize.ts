/** The root text size of each step that the user can choose; everything written scales with it. */
export const FONT_SIZE_STEPS = { xs: '13px', sm: '15px', md: '16px', lg: '17px', xl: '19px' } as const

export type FontSizeStep = keyof typeof FONT_SIZE_STEPS
