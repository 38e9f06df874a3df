/** The font of new mails until the user chooses another one. */
export const DEFAULT_COMPOSE_FONT_FAMILY = 'Arial, Helvetica, sans-serif'
export const DEFAULT_COMPOSE_FONT_SIZE = '16px'
