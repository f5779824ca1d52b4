import type en from '../en/spoken.ts';
import type { Translation } from '../messages.ts';

export default {
  connectionCheckpoints: 'Етапи підключення',
  openConnectionChat: 'Відкрити чат підключення',
  openingConnectionChat: 'Відкриваємо чат підключення…',
  openSecureSettings: 'Відкрити безпечні налаштування підключення',
  openConnectionDetails: 'Відкрити дані підключення',
  stopBrowserConnection: 'Зупинити підключення браузера',
  cloudwaysAuthorized: 'Доступ до API Cloudways надано.',
  cloudwaysDisconnect: 'Від’єднати мій доступ до API Cloudways',
  cloudwaysNotDisconnected: 'Не вдалося від’єднати доступ до API Cloudways.',
  browserNotStopped: 'Не вдалося зупинити сеанс браузера. Спробуйте ще раз.',
  connectionNotStarted: 'Не вдалося почати підключення. Спробуйте ще раз.',
  chatNotOpened: 'Не вдалося відкрити чат налаштування. Спробуйте ще раз.',
  openChatToContinue: 'Щоб продовжити, відкрийте чат підключення хостингу.',
  connectionNotCompleted: 'Не вдалося завершити підключення.',
  movingServerAddress: 'Зміна адреси сервера',
  addingWebsite: 'Додавання сайту',
  checkingSiteGroundServer: 'Перевірка сервера SiteGround',
  alreadyRunning:
    'Підключення хостингу вже триває. Відкрийте «Хостинги», щоб переглянути або зупинити його.',
  connectorNotStarted:
    'Не вдалося запустити підключення. Перевірте свій доступ до хостингу та спробуйте ще раз.',
  chooseAi: 'Виберіть ШІ для налаштування хостингу.',
  selectAi: 'Перш ніж почати, підключіть і виберіть доступний ШІ в налаштуваннях.',
  aiCouldNotContinue: 'Вибраний ШІ не зміг продовжити. Перевірте його підключення в налаштуваннях.',
  waitingForExtension:
    'Очікуємо на розширення браузера. Не закривайте Chrome: увімкнене розширення підключиться саме.',
  browserConnected: 'Браузер підключено. Відкриваємо SiteGround…',
  siteGroundSignInChrome: 'Увійдіть у SiteGround в Chrome. Trellane продовжить автоматично.',
  siteGroundSignIn: 'Увійдіть у SiteGround. Trellane продовжить автоматично.',
  siteGroundSignInAgain:
    'SiteGround просить увійти ще раз. Увійдіть у Chrome, і Trellane продовжить.',
  siteGroundNavigating: 'Очікуємо, доки SiteGround відкриє сторінку…',
  siteGroundLoading: 'Очікуємо, доки SiteGround завантажиться…',
  accountListLoading: 'Очікуємо, доки завантажиться список облікового запису…',
  discoveringWebsites: 'Шукаємо сайти, доступні у вашому обліковому записі хостингу…',
  savingInventory: 'Зберігаємо перелік сайтів облікового запису…',
  chooseServer:
    'Виберіть сервер, до якого надати доступ. SiteGround має окремий обліковий запис сервера для кожного сайту.',
  settingUpServer: 'Налаштовуємо доступ до сервера…',
  installingKey: 'Установлюємо ключ доступу Trellane на сервер…',
  testingAccess: 'Перевіряємо збережений доступ до сервера…',
  checkingAccess: 'Перевіряємо збережений доступ до сервера…',
  checkingWordPress: 'Перевіряємо саме цю інсталяцію WordPress…',
  connectingWebsite: 'Підключаємо {website}…',
  siteGroundConnected:
    'Хостинг підключено. Доступ до сервера для {website} встановлено. Додайте сайти на вкладці «Сайти й домени».',
  siteGroundEmpty:
    'Перелік сайтів збережено: сайтів не знайдено. Нічого не додано, доступ до серверів не змінено.',
  stoppedUnchanged: 'Підключення зупинено. Доступ до серверів не змінено.',
  stoppedSaving:
    'Пошук зупинено, коли перелік уже зберігався. Оновіть дані хостингу, щоб перевірити результат. Доступ до серверів не змінено.',
  stoppedPrepared:
    'Підключення зупинено. Збережений перелік і підготовлений доступ залишаються для наступної спроби; у провайдера міг залишитися імпортований ключ.',
  siteGroundUnreadable:
    'Trellane не вдалося прочитати сторінку SiteGround через розширення. Повторіть підключення.',
  siteGroundChanged:
    'Сторінка SiteGround змінилася під час пошуку. Повторіть, щоб прочитати перелік заново.',
  siteGroundUnexpected:
    'SiteGround не показав наступну очікувану сторінку облікового запису. Перелік не збережено.',
  siteGroundRepeated:
    'SiteGround повторив сторінку переліку. Оновіть обліковий запис, перш ніж спробувати ще раз.',
  siteGroundNoStep:
    'SiteGround не показав очікуваний крок налаштування. Підготовлений доступ збережено для наступної спроби.',
  siteGroundNoProgress:
    'Не вдалося підтвердити перебіг налаштування SiteGround. Підготовлений доступ збережено.',
  siteGroundTimedOut: 'Час налаштування SiteGround вичерпано. Підготовлений доступ збережено.',
  siteGroundNotFound:
    'Trellane не вдалося відкрити {website} зі списку сайтів SiteGround. Не чіпайте вкладку SiteGround і повторіть.',
  siteGroundNoTools:
    'Trellane не вдалося підтвердити, що SiteGround відкрив Site Tools для {website}. Відкрийте Site Tools цього сайту в Chrome, щоб перевірити свій доступ, і повторіть.',
  siteGroundNoKeys:
    'Trellane не вдалося відкрити SSH Keys Manager у Site Tools для {website}. Перевірте, чи маєте доступ до Devs → SSH Keys Manager, і повторіть.',
  siteGroundNoImport:
    'SiteGround не підтвердив імпорт ключа Trellane для {website}. Підготовлений доступ збережено для наступної спроби.',
  siteGroundNoKey:
    'Trellane не вдалося прочитати свій імпортований ключ у SSH Keys Manager для {website}. Підготовлений доступ збережено для наступної спроби.',
  siteGroundNoAccess:
    'Trellane не вдалося підтвердити доступ до сервера для {website}. Підготовлений доступ збережено для наступної спроби.',
  siteGroundNoSsh:
    'Site Tools для {website} не показує Devs → SSH Keys Manager, тож імовірно, цим сайтом поділилися з вами без доступу SSH. Попросіть власника надати дозвіл SSH або підключіть сайт з облікового запису власника.',
  wordPressNotVerified: 'Не вдалося перевірити доступ до WordPress.',
  cloudwaysOpening: 'Відкриваємо Cloudways…',
  cloudwaysChecking: 'Перевіряємо налаштування Cloudways…',
  cloudwaysWaitingForBridge: 'Очікуємо на Browser Bridge.',
  cloudwaysSignIn: 'Cloudways очікує на вхід у браузері.',
  cloudwaysPage: 'Trellane шукає сторінку авторизації Cloudways.',
  cloudwaysToken: 'Налаштовуємо обмежений доступ до API Cloudways…',
  cloudwaysFinding: 'Шукаємо застосунки Cloudways…',
  cloudwaysSsh: 'Перевіряємо доступ SSH до застосунку Cloudways…',
  cloudwaysVerifying: 'Перевіряємо вибраний сайт WordPress…',
  cloudwaysConnected: 'Cloudways підключено. Доступ до WordPress перевірено.',
  cloudwaysNoKey:
    'Доступ до API Cloudways збережено. Цей сайт не має перевіреного ключа застосунку.',
  cloudwaysDisabled:
    'Cloudways вимкнув API Integration для цього облікового запису. Надати доступ може власник облікового запису.',
  cloudwaysSshDisabled: 'Доступ SSH для цього застосунку Cloudways вимкнено.',
  cloudwaysNone: 'Cloudways не повернув жодного застосунку WordPress для цього доступу.',
  cloudwaysExpired: 'Термін дії налаштування Cloudways минув.',
  admToolsFirst: 'Спочатку підключіть обліковий запис ADM Tools цього хостингу.',
  admToolsToken:
    'ADM Tools не прийняли цей токен API (HTTP 401). Скопіюйте активний токен з розділу API → Дані доступу та спробуйте ще раз.',
  admToolsDenied:
    'ADM Tools відмовили в доступі (HTTP 403). Перевірте права облікового запису й чи дозволяють обмеження IP для API сервер Trellane. Запити надходять із сервера Trellane, а не з вашого комп’ютера.',
  admToolsLimit: 'ADM Tools досягли ліміту запитів. Спробуйте пізніше.',
  admToolsUnreached: 'Trellane не вдалося зв’язатися з ADM Tools. Спробуйте пізніше.',
  admToolsDiscovery:
    'ADM Tools відхилили запит Trellane на пошук (HTTP {status}). Потрібно перевірити сам запит; це не означає, що ваш токен недійсний.',
  admToolsConnection: 'ADM Tools не змогли завершити підключення сайту (HTTP {status}).',
  admToolsNoLogin:
    'ADM Tools не повернули придатний логін SSH для цього облікового запису хостингу. Саме лише підключення API не дає доступу до сервера.',
  admToolsNotPrepared:
    'ADM Tools не змогли підготувати безпечний доступ до сайту. Спробуйте ще раз.',
  admToolsNoMatch: 'Brightfen не вдалося знайти в ADM Tools один точний відповідник цього сайту.',
  admToolsGone: 'Цього сайту більше немає в підключеному обліковому записі ADM Tools.',
  admToolsNoFolder: 'ADM Tools не повернули одну точну папку цього сайту на сервері.',
  providerUnclear:
    'ADM Tools не повідомили, чи внесено зміну. Перевірте це там, перш ніж повторювати.',
  providerCutOff:
    'Роботу Trellane було перервано під час цієї зміни. Перевірте її в провайдера, перш ніж повторювати.',
  providerRefused: 'ADM Tools відхилили цю зміну. Перевірте значення й те, що там уже є.',
  providerNoRecord: 'Жоден DNS-запис точно не збігається з цим. Нічого не видалено.',
  providerSeveralRecords: 'З цим збігаються кілька DNS-записів. Нічого не видалено.',
  providerNoZone: 'ADM Tools не зберігають DNS-записів домену {domain}.',
  providerWebsiteExists: '{website} уже є сайтом в ADM Tools.',
  providerNoAccount: 'Сайт {website} не належить одному певному обліковому запису хостингу.',
  providerDecided: 'Цей запит уже не очікує на рішення.',
  providerNotUpdated: 'Не вдалося оновити підключення провайдера.',
  serverSilent: 'Сервер не відповідає. Спробуйте пізніше.',
  serverOtherKey: 'Для цього сервера підготовлено інший ключ. Почніть підключення ще раз.',
  serverOtherIdentity:
    'Сервер має іншу ідентичність, ніж раніше. Перш ніж підключати його знову, запитайте хостинг, чи його перенесено.',
  serverRefusesKey:
    'Сервер сайту не прийняв збережений доступ Trellane. Перевірте його в налаштуваннях хостингу.',
  folderLinked: 'Виберіть папку, до якої не ведуть посилання в батьківських папках.',
  folderInside: 'Виберіть папку поза наявними файлами сайту.',
  folderBusy: 'Дочекайтеся завершення підготовки, перш ніж змінювати папку.',
  installationFirst: 'Завершіть налаштування процесу з Local, перш ніж вибирати його папку.',
  installationOther: 'Виберіть наявне встановлення WordPress у Local для цього сайту.',
  installationModel: 'Виберіть модель ШІ, щоб перевірити нове встановлення в Local.',
  installationLong:
    'Скоротіть інструкції з розгортання цього сайту, перш ніж змінювати його встановлення в Local.',
  installationChecked:
    'Вибране встановлення в Local перевіряється в розділі «Процес». Продовжте там, а потім підготуйте цей комп’ютер.',
  chatKeepsLocal:
    'Від цієї розмови залежить робота сайту на комп’ютері. Перш ніж видаляти її, змініть процес сайту.',
} satisfies Translation<typeof en>;
