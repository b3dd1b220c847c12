import { wallpaperUrl } from './wallpaper';

describe('wallpaperUrl', () => {
  it.each([
    ['https://files.example/wall.png?sig=a%20b', 'https://files.example/wall.png?sig=a%20b'],
    ['https://x.example/a"), url("https://spy.example/\\', 'https://x.example/a%22),%20url(%22https://spy.example/%5C'],
    ['file:///etc/passwd', null],
    ['data:text/html,<b>', null],
    [undefined, null],
  ])('%s gives %s', (address, expected) => expect(wallpaperUrl(address)).toBe(expected));
});
