/*
 * Holds the texts that `hintFor` picks from when a field is wrong, one set for each language of
 * the page. The first fault that fits, in the order it asks, decides the text. It fills `{n}` or
 * `{what}` by a plain replace, which takes the first place alone, so a text can hold its place
 * once.
 */
import type { Language } from './languages.ts'

interface FieldHints {
  missing: string
  email: string
  /**
   * For a wrong type other than `email`, so it speaks of a whole address, as a field of type `url`
   * wants it.
   */
  address: string
  /**
   * `{what}` is the field's `title`, which therefore has to fit into the sentence; without a title
   * this text is not used.
   */
  pattern: string
  short: string
  /**
   * `{n}` is the field's `min`, which is itself allowed, so the words have to include it.
   */
  low: string
  /**
   * A `max` of 31 with the value 40 gives 'Please enter 31 or less.'
   */
  high: string
  /**
   * Comes last, for what cannot be read as a number and for a value between the allowed steps.
   */
  number: string
}

export const fieldHints: Record<Language, FieldHints> = {
  zh: {
    missing: '请填写此项。',
    email: '请输入正确的邮箱地址。',
    address: '请输入以 https:// 开头的完整网址。',
    pattern: '请输入{what}。',
    short: '请至少输入 {n} 个字符。',
    low: '请输入不小于 {n} 的数字。',
    high: '请输入不大于 {n} 的数字。',
    number: '请输入有效的数字。',
  },
  en: {
    missing: 'Please fill in this field.',
    email: 'Please enter an e-mail address.',
    address: 'Please enter a whole address that begins with https://.',
    pattern: 'Please enter {what}.',
    short: 'Please enter at least {n} characters.',
    low: 'Please enter {n} or more.',
    high: 'Please enter {n} or less.',
    number: 'Please enter a number.',
  },
  ja: {
    missing: 'この項目を入力してください。',
    email: 'メールアドレスを入力してください。',
    address: 'https:// で始まるアドレスを入力してください。',
    pattern: '{what}を入力してください。',
    short: '{n} 文字以上で入力してください。',
    low: '{n} 以上の数を入力してください。',
    high: '{n} 以下の数を入力してください。',
    number: '数値を入力してください。',
  },
  es: {
    missing: 'Rellena este campo.',
    email: 'Introduce una dirección de correo.',
    address: 'Introduce una dirección completa que empiece por https://.',
    pattern: 'Introduce {what}.',
    short: 'Introduce al menos {n} caracteres.',
    low: 'Introduce {n} o más.',
    high: 'Introduce {n} o menos.',
    number: 'Introduce un número.',
  },
  fr: {
    missing: 'Remplissez ce champ.',
    email: 'Saisissez une adresse e-mail.',
    address: 'Saisissez une adresse complète commençant par https://.',
    pattern: 'Saisissez {what}.',
    short: 'Saisissez au moins {n} caractères.',
    low: 'Saisissez {n} ou plus.',
    high: 'Saisissez {n} ou moins.',
    number: 'Saisissez un nombre.',
  },
  de: {
    missing: 'Bitte füllen Sie dieses Feld aus.',
    email: 'Bitte geben Sie eine E-Mail-Adresse ein.',
    address: 'Bitte geben Sie eine ganze Adresse ein, die mit https:// beginnt.',
    pattern: 'Bitte geben Sie {what} ein.',
    short: 'Bitte geben Sie mindestens {n} Zeichen ein.',
    low: 'Bitte geben Sie {n} oder mehr ein.',
    high: 'Bitte geben Sie {n} oder weniger ein.',
    number: 'Bitte geben Sie eine Zahl ein.',
  },
  ru: {
    missing: 'Заполните это поле.',
    email: 'Введите адрес электронной почты.',
    address: 'Введите полный адрес, который начинается с https://.',
    pattern: 'Введите {what}.',
    short: 'Введите не меньше {n} символов.',
    low: 'Введите {n} или больше.',
    high: 'Введите {n} или меньше.',
    number: 'Введите число.',
  },
  pt: {
    missing: 'Preencha este campo.',
    email: 'Digite um endereço de e-mail.',
    address: 'Digite um endereço completo que comece com https://.',
    pattern: 'Digite {what}.',
    short: 'Digite pelo menos {n} caracteres.',
    low: 'Digite {n} ou mais.',
    high: 'Digite {n} ou menos.',
    number: 'Digite um número.',
  },
}
