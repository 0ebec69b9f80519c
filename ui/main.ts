import ui from '@nuxt/ui/vue-plugin'
import { createPinia } from 'pinia'
import { createApp } from 'vue'
import { createRouter, createWebHistory } from 'vue-router'
import App from './App.vue'
import FirstPage from './FirstPage.vue'
import './kit/theme/main.css'

const router = createRouter({ history: createWebHistory(), routes: [{ path: '/:rest(.*)*', component: FirstPage }] })

createApp(App).use(createPinia()).use(router).use(ui).mount('#app')
