/** What every page says of the company. */
export const site = {
  name: '你的品牌',
  description: '用一句话说清你做什么、为谁而做。',
  email: 'hello@example.com',
  navigation: [
    { label: '首页', href: '/' },
    { label: '产品', href: '/products/' },
    { label: '关于', href: '/about/' },
    { label: '联系', href: '/contact/' },
  ],
}
