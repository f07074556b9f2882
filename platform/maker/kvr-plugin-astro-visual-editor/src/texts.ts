import type { Language } from '@kestrove-ai/kvr-client-locale'

const en = {
  reload: 'Reload',
  address: 'Address',
  close: 'Close site',
  page: 'Page of {name}',
  ended: 'The site has stopped. Open it again in “Sites”.',
}

export type Texts = typeof en

export const texts: Record<Language, Texts> = {
  zh: {
    reload: '重新加载',
    address: '网址',
    close: '关闭网站',
    page: '{name} 的页面',
    ended: '网站已停止运行，请在“网站”中重新打开',
  },
  en,
  ja: {
    reload: '再読み込み',
    address: 'アドレス',
    close: 'サイトを閉じる',
    page: '{name} のページ',
    ended: 'サイトは停止しました。「サイト」からもう一度開いてください',
  },
  es: {
    reload: 'Recargar',
    address: 'Dirección',
    close: 'Cerrar el sitio',
    page: 'Página de {name}',
    ended: 'El sitio se ha detenido. Ábralo de nuevo en «Sitios».',
  },
  fr: {
    reload: 'Recharger',
    address: 'Adresse',
    close: 'Fermer le site',
    page: 'Page de {name}',
    ended: 'Le site s’est arrêté. Rouvrez-le dans « Sites ».',
  },
  de: {
    reload: 'Neu laden',
    address: 'Adresse',
    close: 'Website schließen',
    page: 'Seite von {name}',
    ended: 'Die Website läuft nicht mehr. Öffnen Sie sie neu unter „Websites“.',
  },
  ru: {
    reload: 'Перезагрузить',
    address: 'Адрес',
    close: 'Закрыть сайт',
    page: 'Страница сайта {name}',
    ended: 'Сайт остановлен. Откройте его снова в разделе «Сайты».',
  },
  pt: {
    reload: 'Recarregar',
    address: 'Endereço',
    close: 'Fechar o site',
    page: 'Página de {name}',
    ended: 'O site parou. Abra-o novamente em “Sites”.',
  },
}
