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
  accountChanged: 'Обліковий запис, у який виконано вхід, змінився.',
  chooseFromConnection: 'Виберіть сайт із цього підключення.',
  signOutFirst: 'Зачекайте, доки завершиться вихід.',
  taskRunning: 'Це завдання вже виконується.',
  signInToConnect: 'Увійдіть, перш ніж підключати хостинг.',
  filesNotPrepared:
    'Trellane не вдалося підготувати свої файли на цьому комп’ютері. Ваш доступ до хостингу не змінено. Перезапустіть Trellane і спробуйте ще раз; якщо це повториться, зверніться до підтримки.',
  notForThisProvider: 'Підключення вибраного сайту недоступне для цього провайдера.',
  continueGoDaddy: 'Продовжуйте налаштування GoDaddy в розмові цього хостингу.',
  notAutomatic: 'Автоматичне підключення недоступне для цього провайдера.',
  aiUnsupported: 'ШІ назвав непідтримувану дію. Нічого не виконано.',
  siteGroundLimit:
    'В обліковому записі більше сайтів, ніж зараз можна знайти. Нічого не збережено.',
  siteGroundNoCollaborations: 'Не вдалося перевірити спільні сайти. Нічого не збережено.',
  siteGroundPages: 'В обліковому записі забагато сторінок. Список сайтів не збережено.',
  siteGroundUnsafe: 'Безпечно продовжити підключення не вдалося. Список сайтів не збережено.',
  siteGroundOtherServer: 'Під час налаштування ідентичність сервера SiteGround змінилася.',
  siteGroundReturned:
    'SiteGround повернувся на сторінку облікового запису замість Site Tools сайту {website}. Один раз відкрийте його Site Tools у Chrome, щоб перевірити свій доступ, і спробуйте ще раз.',
  siteGroundOtherKey:
    'Наявний ключ не збігається з ключем, який підготував Trellane. Жоден ключ не замінено.',
  siteGroundOtherAddress: 'Адреса SSH від SiteGround не відповідає вибраному сайту.',
  accessNotReadBack: 'Не вдалося підтвердити збережений доступ до сервера.',
  inventoryChanged: 'Список сайтів хостингу змінився. Оновіть його й виберіть сайт ще раз.',
  siteGroundNoAddress:
    'SiteGround не показав адресу SSH для {website}. Вона є лише в SSH Credentials ключа, для чого потрібна найновіша версія Brightfen Browser Bridge. Нічого не змінено.',
  discoveryUnfinished: 'Не вдалося завершити пошук сайтів облікового запису.',
  websiteGone: 'Цього сайту вже немає у списку хостингу. Оновіть сайти та спробуйте ще раз.',
  websiteConnected: '{website} підключено. Доступ до WordPress перевірено.',
  noBridgeHere: 'Browser Bridge ще недоступний у цій операційній системі.',
  inventoryUnconfirmed:
    'Не вдалося підтвердити збережений список сайтів. Оновіть сторінку, перш ніж повторити.',
  addWebsiteFirst: 'Перш ніж підключати вибраний сайт, додайте його в розділі «Сайти».',
  cloudwaysChoose: 'Cloudways показав кілька застосунків WordPress.',
  cloudwaysNoTool: 'Наданий доступ до Cloudways не дає змоги перевірити SSH.',
  cloudwaysNoCredential: 'Trellane не вдалося визначити єдиний доступ SSH застосунку в Cloudways.',
  cloudwaysChanged: 'Під час налаштування дані вибраного застосунку Cloudways змінилися.',
  cloudwaysNotFound:
    'Trellane не вдалося знайти застосунки WordPress із наданим доступом до Cloudways.',
  cloudwaysNotSelected: 'Trellane не вдалося зберегти вибраний застосунок Cloudways.',
  cloudwaysNotChecked: 'Trellane не вдалося перевірити доступ SSH застосунку Cloudways.',
  cloudwaysNotVerified: 'Trellane не вдалося перевірити WordPress із ключем вибраного застосунку.',
  cloudwaysNotOpened: 'Trellane не вдалося відкрити Cloudways через Browser Bridge.',
  cloudwaysUnknownPage: 'Trellane не вдалося розпізнати сторінку надання доступу Cloudways.',
  cloudwaysTokenSettings:
    'Trellane не вдалося перевірити налаштування одноденного токена з обмеженим доступом.',
  cloudwaysNotSaved: 'Trellane не вдалося зберегти доступ до Cloudways.',
  extensionRequired:
    'Перш ніж підключати сайт, увімкніть потрібне розширення браузера: відкрийте Brightfen Browser Bridge на панелі інструментів Chrome і виберіть «Enable browser connection».',
  bridgeSilent:
    'Browser Bridge не відповів на цю спробу. Відкрийте його з панелі інструментів Chrome, перевірте підключення та спробуйте ще раз. Увімкнену відповідну версію перевстановлювати не потрібно.',
  bridgeHandshake:
    'Допоміжна програма браузера запустилася, але не підключилася. Закрийте й знову відкрийте Trellane та спробуйте ще раз.',
  bridgeProtocol: 'Допоміжна програма браузера несумісна. Оновіть Trellane і Browser Bridge разом.',
  bridgeOther:
    'Спробував підключитися інший Browser Bridge. Відкрийте відповідне розширення в потрібному профілі Chrome.',
  bridgeVersion: 'Browser Bridge має іншу версію. Оновіть його до {version} і спробуйте ще раз.',
  bridgeStopped:
    'Підключення браузера зупинилося або не змогло підтвердити крок хостингу. Поверніться до Trellane і спробуйте ще раз.',
  bridgeClosed: 'Підключення браузера закрито. Почніть ще раз у Trellane.',
  bridgeUnfinished:
    'Браузер не завершив крок хостингу. Підготовлений доступ міг бути вже встановлений; спробуйте ще раз із ним.',
  bridgeNotConnected: 'Відкрийте розширення Brightfen і підключіться до Trellane.',
  bridgeChanged: 'Файли розширення змінено. Видаліть його з Chrome, перш ніж готувати нову копію.',
  siteGroundAccessFirst: 'Спочатку налаштуйте доступ до сервера цього сайту.',
  serverNoFolder: 'На сервері немає папки для {website}.',
  wordPressOfOther: 'WordPress у цій папці належить {website}.',
  serverNoCommands: 'Сервер впускає Trellane, але не виконує команд для цього облікового запису.',
  serverNoWpCli:
    'На сервері немає WP-CLI для цього облікового запису. Попросіть хостинг установити його.',
  serverNoPath: 'На сервері немає папки {folder}.',
  serverNoWordPress: 'У {folder} не знайдено працездатного WordPress.',
  admToolsOtherIdentity:
    'Ідентичність сервера цього хостингового облікового запису змінилася. Якщо хостинг його перемістив, підключіть ADM Tools ще раз.',
  admToolsOneStaging: 'Цей сайт уже має тестовий сайт.',
  admToolsNoTool: 'Цю дію більше не можна виконати через ADM Tools.',
  contextPreparing: 'Готуємо локальну копію…',
  contextSyncing: 'Синхронізуємо з Trellane…',
  contextDownloading: 'Завантажуємо першу локальну копію…',
  contextHistory: 'Завантажуємо історію Git · перевірено об’єктів: {count}',
  contextChecking: 'Локальна копія · перевіряємо оновлення',
  contextSaving: 'Зберігаємо локальні зміни в Trellane…',
  contextSynced: 'Синхронізовано з Trellane',
  contextSetAside: 'Синхронізовано з Trellane. Ваші зміни відкладено в {folder}.',
  contextOffline:
    'Немає мережі · локальні файли доступні. Синхронізація продовжиться після підключення.',
  contextPaused: 'Перше завантаження призупинено · продовжимо після підключення.',
  contextAttention: 'Синхронізація потребує уваги. Локальні файли збережено.',
  advancedSetup: 'Розширене налаштування',
  otherHosting: 'Інший хостинг / вручну',
  platformUnknown: 'Платформу ще не визначено',
  provenByMarker: 'За адресою сайту отримано контрольний файл',
  provenByWpCli: 'WP-CLI підтвердив адресу сайту',
  notProven: 'Ще не підтверджено',
  keyNotCreated: 'Ще не створено',
  keyNotAvailable: 'Для цього хостингу ще недоступно',
  keyNotNeeded: 'Не потрібен',
  keyOfHosting: 'Для роботи використовується ключ хостингу.',
  keyUntilChecked: 'Доки перевірку не пройдено, для роботи використовується ключ хостингу.',
  keyReaches: 'Лише папка цього сайту та його база даних.',
  keyNotPassed: 'Ключ сайту не пройшов перевірку. Для роботи використовується ключ хостингу.',
  moveToHosting: 'Перенести цей сайт до {name}?',
  moveToHostingEffect:
    'Сайт буде перенесено до іншого хостингу, а його перевірене підключення та створені документи вивчення буде очищено. Перш ніж працювати із сайтом, підключіть його на новому сервері. Чати, навички, розклади та репозиторій GitHub залишаться. Сайт побачать усі, хто має доступ до того хостингу; доступ, наданий лише через поточний хостинг, припиниться.',
  keepHosting: 'Залишити поточний хостинг',
  moveWebsite: 'Перенести сайт',
  changeServerQuestion: 'Змінити сервер цього сайту?',
  changeServerEffect:
    'Перевірене підключення сайту та створені документи вивчення буде очищено. Перш ніж вивчати сайт знову, його потрібно підключити. Чати, навички та розклади залишаться.',
  keepServer: 'Залишити поточний сервер',
  changeServer: 'Змінити сервер',
  contextUpgraded: 'Контекст сайту оновлено.',
  studyNotStarted: 'Не вдалося почати вивчення.',
  studyingThis:
    'На цьому комп’ютері Trellane вивчає сайти по одному. Цей сайт уже вивчається. Дочекайтеся завершення або призупиніть вивчення на вкладці «Вивчення», а потім почніть знову.',
  studyingAnother:
    'На цьому комп’ютері Trellane вивчає сайти по одному. Зараз вивчається інший сайт. Дочекайтеся завершення або призупиніть вивчення на вкладці «Вивчення», а потім почніть знову.',
  studyingNamed:
    'На цьому комп’ютері Trellane вивчає сайти по одному. Зараз вивчається {name}. Дочекайтеся завершення або призупиніть вивчення на вкладці «Вивчення», а потім почніть знову.',
  repositoriesAmbiguous:
    'Із цим сайтом схоже пов’язані кілька репозиторіїв, тому жоден не вибрано.',
  noRepositories:
    'У підключеному обліковому записі GitHub немає репозиторіїв, доступних Trellane. Виберіть «Керувати доступом до репозиторіїв», дозвольте репозиторій і оновіть список.',
  noRepositoriesOf:
    'В обліковому записі GitHub @{login} немає репозиторіїв, доступних Trellane. Виберіть «Керувати доступом до репозиторіїв», дозвольте репозиторій і оновіть список.',
  chooseRepository: 'Виберіть репозиторій GitHub для цього сайту.',
  repositoriesNotLoaded: 'Не вдалося завантажити репозиторії.',
  repositoryNotLoaded: 'Не вдалося завантажити репозиторій.',
  repositoryNotConnected: 'Не вдалося підключити репозиторій.',
  filesNotFetched: 'Не вдалося отримати файли.',
  gitHubNotConnected: 'Не вдалося підключити GitHub.',
  folderNotOpened: 'Не вдалося відкрити папку.',
  fileNotOpened: 'Не вдалося відкрити файл.',
  proposalNotLoaded: 'Не вдалося завантажити запропоноване оновлення. Спробуйте ще раз.',
  reviewSeo: 'Переглянь пріоритети SEO мого сайту',
  planStructure: 'Допоможи спланувати кращу структуру сайту',
  turnIntoPlan: 'Перетвори звернення до підтримки на чіткий план дій',
  connectAiFirst:
    'Щоб надіслати повідомлення, підключіть ШІ та виберіть модель у застосунку для Mac.',
  replyNotCompleted: 'Не вдалося завершити відповідь.',
  svgTooLarge: 'Використайте файл SVG розміром до 1 МБ.',
  pictureTypes: 'Виберіть зображення PNG, JPEG, WebP або SVG.',
  svgNotRead: 'Не вдалося прочитати цей файл SVG.',
  svgNotPrepared: 'Не вдалося підготувати попередній перегляд цього SVG.',
  timeSkipped:
    'Такого місцевого часу немає, бо саме тоді переводять годинники. Виберіть інший час.',
  skillHoldsTexts: 'Цей файл не є текстом. Навичка містить лише тексти.',
  skillPackageTexts: 'Назва, опис та інструкції пакета навички мають бути текстами.',
  skillPackageObject: 'Пакет навички — це один об’єкт JSON із назвою та інструкціями.',
  supportDeclined: 'Підтримка відхилила це звернення. Перегляньте нове повідомлення.',
  supportFileTypes: 'Виберіть файли PNG, JPEG або звичайні текстові файли.',
  supportFileSize: 'Кожне вкладення має бути не порожнім і не більшим за 2 МБ.',
} satisfies Translation<typeof en>;
