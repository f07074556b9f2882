/*
 * Keeps the texts that the pages share, in each language of the host.
 */
import type { Language } from '@kestrove-ai/kvr-client-locale'

const en = {
  signIn: 'Please sign in first.',
  failed: 'This could not be loaded.',
}

/**
 * The English texts set the shape: a key added there has to be added to the other languages as
 * well, or the record no longer compiles.
 */
export type CommonTexts = typeof en

/** What every page may have to say. */
export const commonTexts: Record<Language, CommonTexts> = {
  zh: { signIn: '请先登录。', failed: '暂时无法加载。' },
  en,
  ja: { signIn: '先にサインインしてください。', failed: '読み込めませんでした。' },
  es: { signIn: 'Inicia sesión primero.', failed: 'No se pudo cargar.' },
  fr: { signIn: 'Connectez-vous d’abord.', failed: 'Le chargement a échoué.' },
  de: { signIn: 'Bitte melden Sie sich zuerst an.', failed: 'Das konnte nicht geladen werden.' },
  ru: { signIn: 'Сначала войдите в аккаунт.', failed: 'Не удалось загрузить.' },
  pt: { signIn: 'Entre na sua conta primeiro.', failed: 'Não foi possível carregar.' },
}
